// What it costs that a confirmed write is on the disk: npx tsx bench/durability.ts [seconds for each measurement] [folder]
// "stored": SQLite has handed the write to the system, which a killed process survives; "confirmed": a power cut, too.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onDisk } from '#backend/disk'
import { Admin } from '#backend/documents/admin'
import { openStore } from '#backend/documents/store'

const seconds = Number(process.argv[2] ?? 5)
const folder = mkdtempSync(join(process.argv[3] ?? tmpdir(), 'durability-'))
const store = openStore(join(folder, 'documents.db'))
const documents = new Admin(store)
const note = 'x'.repeat(500)

async function measure(writers: number, confirm: () => Promise<unknown>) {
  const until = performance.now() + seconds * 1000
  const took: number[] = []
  await Promise.all(
    Array.from({ length: writers }, async (_, writer) => {
      for (let n = 0; performance.now() < until; n++) {
        const start = performance.now()
        documents.set(`notes/${writer}-${n % 1000}`, { n, note })
        await confirm()
        took.push(performance.now() - start)
      }
    }),
  )
  took.sort((a, b) => a - b)
  const at = (part: number) => took[Math.floor(took.length * part)]!.toFixed(2).padStart(8)
  return `half within${at(0.5)} ms, 95 % within${at(0.95)} ms, ${Math.round(took.length / seconds)} a second`
}

for (const writers of [1, 20, 200]) {
  console.log(
    `${String(writers).padStart(3)} at once, stored:    ${await measure(writers, () => new Promise(setImmediate))}`,
  )
  console.log(`${String(writers).padStart(3)} at once, confirmed: ${await measure(writers, onDisk)}`)
}
store.close()
rmSync(folder, { recursive: true })
