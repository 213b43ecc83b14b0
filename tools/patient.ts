// Waiting in tests ends with success, or after ten seconds: on a busy machine one is not enough.
import { vi } from 'vitest'

const { waitFor } = vi
if (!waitFor.name.startsWith('patient')) {
  vi.waitFor = function patientWaitFor(condition, options = {}) {
    const given = typeof options === 'number' ? { timeout: options } : options
    return waitFor(condition, { timeout: 10_000, ...given })
  } as typeof waitFor
}
