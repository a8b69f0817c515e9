import path from 'node:path'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'

const electron = path.join(import.meta.dirname, 'dev/shell/electron.ts')

// These limits are only for tests that hang. A busy machine may need seconds to load what a test loads on demand.
const patience = {
  testTimeout: 20_000,
  hookTimeout: 20_000,
  expect: { poll: { timeout: 10_000 } },
  setupFiles: path.join(import.meta.dirname, 'scripts/patient-tests.ts'),
}

export default defineConfig({
  test: {
    // Only a failed test shows what it has written to the console. With `--silent=false`, all tests do.
    silent: 'passed-only',
    projects: [
      {
        plugins: [vue()],
        // Code of the main process imports the shell's module; its tests get the stand-in.
        resolve: { alias: { electron } },
        test: {
          ...patience,
          name: 'machine',
          environment: 'node',
          include: ['{main,bridge,dev,packages,scripts}/**/*.test.ts'],
        },
      },
      {
        plugins: [vue()],
        test: { ...patience, name: 'page', environment: 'happy-dom', include: ['renderer/**/*.test.ts'] },
      },
      {
        test: {
          ...patience,
          name: 'client',
          environment: 'node',
          include: ['tests/**/*.test.ts'],
          globalSetup: path.join(import.meta.dirname, 'scripts/build-first.ts'),
          runner: path.join(import.meta.dirname, 'scripts/failed-tests.ts'),
          testTimeout: 120_000,
          hookTimeout: 120_000,
          expect: { poll: { timeout: 20_000 } },
          // Each of these tests starts its own browser and needs two cores. They run last, when no others are running.
          maxWorkers: '50%',
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
