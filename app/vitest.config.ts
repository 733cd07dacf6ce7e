import { defineConfig } from 'vitest/config'
import { TEST_LIMIT_MS, WAIT_LIMIT_MS } from './test/fixtures/time-limits.ts'

export default defineConfig({
  test: {
    globalSetup: 'test/global-setup.ts',
    setupFiles: 'test/setup.ts',
    restoreMocks: true,
    unstubEnvs: true,
    include: ['test/**/*.test.ts'],
    // A window test keeps two cores busy. More workers than this finish no sooner, and slow each other's steps.
    maxWorkers: '65%',
    testTimeout: TEST_LIMIT_MS,
    hookTimeout: TEST_LIMIT_MS,
    expect: { poll: { timeout: WAIT_LIMIT_MS } },
  },
})
