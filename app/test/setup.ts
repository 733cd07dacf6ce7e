// Time runs as usual again after a test, whether it has failed or not.
import { afterEach, vi } from 'vitest'

afterEach(() => void vi.useRealTimers())
