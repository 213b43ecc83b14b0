// Waiting in tests ends with success, or after ten seconds: on a busy machine one is not enough.
import { vi } from 'vitest'

const { waitFor, waitUntil } = vi
type Options = Parameters<typeof waitFor>[1]
const patient = (options: Options = {}) => ({
  timeout: 10_000,
  ...(typeof options === 'number' ? { timeout: options } : options),
})
if (!waitFor.name.startsWith('patient')) {
  vi.waitFor = function patientWaitFor(condition, options) {
    return waitFor(condition, patient(options))
  } as typeof waitFor
  vi.waitUntil = ((condition, options) => waitUntil(condition, patient(options))) as typeof waitUntil
}
