# make demo    build the module and hear it; SOUND=file.wav lets you hear your own mono sound
# make test    build and run every test; SANITIZE=address|thread runs them under a sanitizer
# make bench   build and run the benchmarks; `make build-bench` only builds them
# make clang   build the module with Clang
# make format  lay the code out as .clang-format says
#
# Each target first installs the Debian packages that it misses, as root or through sudo.

SANITIZE ?= none
WERROR ?= OFF
BUILD := build/$(if $(filter none,$(SANITIZE)),release,$(SANITIZE))
CONFIGURE = cmake -S . -B $(BUILD) -G Ninja -DQEV_SANITIZE=$(SANITIZE) -DQEV_WERROR=$(WERROR)

BUILD_PACKAGES := g++ cmake ninja-build libmysofa-dev libenet-dev
TEST_PACKAGES := libgtest-dev libgmock-dev mono-mcs mono-runtime
BENCH_PACKAGES := libgtest-dev libbenchmark-dev libzita-convolver-dev libembree-dev

SOURCES = $(shell git ls-files -co --exclude-standard '*.h' '*.c' '*.cpp')

.PHONY: demo test bench build-bench clang format check-format

demo:
	@$(call install,$(BUILD_PACKAGES))
	@$(CONFIGURE) -DQEV_TESTS=OFF -DQEV_BENCHMARKS=OFF
	@cmake --build $(BUILD) --target demo walk
	@$(BUILD)/examples/demo $(BUILD)/demo.wav $${SOUND:+"$$SOUND"}
	@echo
	@$(BUILD)/examples/walk $(BUILD)/walk.wav

test:
	@$(call install,$(BUILD_PACKAGES) $(TEST_PACKAGES))
	@$(CONFIGURE) -DQEV_TESTS=ON -DQEV_BENCHMARKS=OFF
	@cmake --build $(BUILD)
	@ctest --test-dir $(BUILD) --output-on-failure -j $$(nproc)

bench: build-bench
	@for b in $(BUILD)/bench/*Benchmark; do echo; echo "== $${b##*/}"; $$b || exit 1; done

build-bench:
	@$(call install,$(BUILD_PACKAGES) $(BENCH_PACKAGES))
	@$(CONFIGURE) -DQEV_TESTS=OFF -DQEV_BENCHMARKS=ON
	@cmake --build $(BUILD)

clang: BUILD := build/clang
clang:
	@$(call install,$(BUILD_PACKAGES) clang-19)
	@CC=clang-19 CXX=clang++-19 $(CONFIGURE) -DQEV_TESTS=OFF -DQEV_BENCHMARKS=OFF
	@cmake --build $(BUILD) --target AudioPluginHalvet

format:
	@$(call install,clang-format)
	@clang-format -i $(SOURCES)

check-format:
	@$(call install,clang-format)
	@clang-format --dry-run --Werror $(SOURCES)

# Installs those of the given packages that dpkg doesn't know as installed.
define install
missing=""; for p in $(1); do \
  dpkg-query -W -f='$${Status}' $$p 2>/dev/null | grep -q 'ok installed' || missing="$$missing $$p"; \
done; \
if [ -n "$$missing" ]; then \
  echo "Installing$$missing"; \
  if [ "$$(id -u)" = 0 ]; then run=""; else run=sudo; fi; \
  $$run apt-get update -qq && \
  $$run env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends $$missing; \
fi
endef
