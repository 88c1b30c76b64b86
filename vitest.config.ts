import { defineConfig } from 'vitest/config';

export default defineConfig({
  resolve: {
    // The in-memory twins of the platform layer stand in for the device.
    extensions: ['.memory.ts', '.memory.tsx', '.ts', '.tsx', '.js', '.json'],
  },
  test: {
    // Only a hang should fail by time: machines differ, and this one may be busy.
    testTimeout: 60_000,
    include: ['src/**/*.test.{ts,tsx}', 'maps/**/*.test.ts', 'bench/**/*.test.ts', 'scripts/**/*.test.ts'],
  },
});
