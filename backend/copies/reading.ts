// What cannot be written, or is damaged, is still there to be read: from a second place, where the databases open.
import { copyFileSync, existsSync, mkdtempSync, rmSync, statSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { isDamage } from '#backend/disk'
import { copiesOf, databases, NIGHTLY } from './copy'

const gone = (name: string) => Object.assign(new Error(`${name} is missing or empty`), { errcode: 11 })

/**
 * A file that was lost would be made anew, without a word: an empty company, or one whose photos the next night clears away.
 * Fails at once for the documents; what it returns does so for the others, where a company has begun.
 */
export function refuseLost(folder: string): (hasBegun: boolean) => void {
  const lacking = databases.filter((name) => !statSync(join(folder, name), { throwIfNoEntry: false })?.size)
  const isNew = lacking.length === databases.length && !existsSync(join(folder, NIGHTLY))
  if (lacking[0] === databases[0] && !isNew) throw gone(lacking[0])
  return (hasBegun) => {
    if (hasBegun && lacking[0]) throw gone(lacking[0])
  }
}

/** Memory serves where the whole machine's disk is closed. */
const places = [tmpdir(), '/dev/shm']

/** A folder with the same databases and files; `rmSync` it afterwards. */
export function openToRead(from: string): string {
  let failed: unknown
  for (const place of places)
    try {
      const folder = mkdtempSync(join(place, 'reading-'))
      try {
        for (const name of databases)
          for (const part of [name, `${name}-wal`])
            if (existsSync(join(from, part))) copyFileSync(join(from, part), join(folder, part))
        symlinkSync(resolve(from, 'files'), join(folder, 'files'))
        return folder
      } catch (error) {
        rmSync(folder, { recursive: true, force: true })
        throw error
      }
    } catch (error) {
      failed = error
    }
  throw failed
}

/** Where to read from when the data did not open: they themselves, if there are any, or their newest whole copy where damaged. */
export async function readableFrom(data: string, fault: unknown): Promise<string | undefined> {
  if (isDamage(fault)) return (await copiesOf(data))[0]?.folder
  return existsSync(join(data, databases[0])) ? data : undefined
}
