import { keepOnDevice } from '#utils/device-store'

/** Loads the performance trace when the address asks for it (`?perf=1`); else a remembered switch is removed. */
export async function traceIfAsked(load: () => Promise<unknown>, query = location.search) {
  if (new URLSearchParams(query).getAll('perf').includes('1')) await load()
  else keepOnDevice('perf', undefined)
}
