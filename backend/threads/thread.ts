// Inside the thread: one piece of work after the other, each on the documents as they stand when it begins.
import { once } from 'node:events'
import { parentPort, workerData } from 'node:worker_threads'
import { Admin } from '#backend/documents/admin'
import { MissingIndex } from '#backend/documents/contract'
import { openReader } from '#backend/documents/store'
import type { Answer, Beside, Task } from './index'

const port = parentPort!
/** None where people's files are opened. */
const reader = workerData ? openReader(workerData as string) : null
const heard = async () => ((await once(port, 'message')) as [unknown])[0]

/** Says something, and waits until it was dealt with. */
async function say(answer: Answer) {
  port.postMessage(answer)
  await heard()
}

function wantedIndex(error: unknown) {
  for (let one = error; one instanceof Error; one = one.cause) if (one instanceof MissingIndex) return one.wanted
  return undefined
}

async function work({ module, name, args }: Task): Promise<unknown> {
  const exported = (await import(module)) as Record<string, unknown>
  if (!reader) return (exported[name] as { work: (args: unknown) => unknown }).work(args)
  const found = exported[name] as Beside<unknown, unknown, unknown>
  for (;;) {
    try {
      return await reader.see((store) => found.work(new Admin(store), args, (part) => say({ part })))
    } catch (error) {
      const index = wantedIndex(error)
      if (!index) throw error
      await say({ index })
    }
  }
}

async function serve() {
  for (;;) {
    const task = (await heard()) as Task
    const answer: Answer = await work(task).then(
      (result) => ({ result }),
      (error: unknown) => ({ error }),
    )
    port.postMessage(answer)
  }
}
void serve()
