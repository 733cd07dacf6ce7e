// `npm run test:packages`: apart from the other tests, since it writes two gigabytes.
import { defineConfig } from 'vitest/config'
import { TEST_LIMIT_MS, WAIT_LIMIT_MS } from '../fixtures/time-limits.ts'

export default defineConfig({
  test: {
    globalSetup: 'test/global-setup.ts',
    include: ['test/packages/*.package.ts'],
    testTimeout: TEST_LIMIT_MS,
    hookTimeout: TEST_LIMIT_MS,
    expect: { poll: { timeout: WAIT_LIMIT_MS } },
  },
})
