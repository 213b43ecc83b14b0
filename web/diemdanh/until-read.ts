// What the page reads once for its whole life: where the network is weak at that moment it is asked for again, or a guard
// would go without it all night.
const RETRY_MS = 30_000

/** Answers when it has been read, however long that takes: `read` throws to be called again. Only a missing right ends it. */
export async function untilRead<Result>(name: string, read: () => Promise<Result>): Promise<Result> {
  for (;;) {
    try {
      return await read()
    } catch (error) {
      if ((error as { code?: string }).code === 'permission-denied') throw error
      console.warn(`[${name}]`, error)
      await new Promise((done) => setTimeout(done, RETRY_MS))
    }
  }
}
