// Makes sure that the global configuration exists, keeping one set earlier.
globalThis.__RUNTIME_CONFIG__ ??= {};
