// `npm run backup -- FOLDER` while people work, `npm run restore -- FOLDER` with the server stopped; `nightly` is the
// server's own copy, in a process of its own: a whole disk is read.
import '#backend/environment'
import { execFileSync } from 'node:child_process'
import { existsSync, statSync } from 'node:fs'
import { setPriority } from 'node:os'
import { isDiskFault } from '#backend/disk'
import { showDayTime } from '#utils/dates'
import { copiesOf, copyElsewhere, CopyError, copyNightly, type CopyNote } from './copy'
import { restoreData } from './restore'

const [what = '', folder] = process.argv.slice(2)
const data = process.env.DATA_DIR || 'data'
const size = (bytes: number) => (bytes < 1e9 ? `${Math.ceil(bytes / 1e6)} MB` : `${(bytes / 1e9).toFixed(1)} GB`)

function tell({ records, files, missing }: CopyNote) {
  console.log(`  Copied: ${size(records)} of records and accounts, ${size(files)} of files.`)
  if (missing) console.warn(`  The bytes of ${missing} stored files are missing in ${data}; all else is copied.`)
}

const commands: Record<string, () => Promise<void>> = {
  async nightly() {
    setPriority(19)
    await copyNightly(data)
  },
  async backup() {
    if (!folder) throw new CopyError('Where to? npm run backup -- FOLDER')
    tell(await copyElsewhere(data, folder))
  },
  async restore() {
    if (!folder) {
      const copies = (await copiesOf(data)).map((copy) => `\n    ${copy.folder}  ${showDayTime(copy.note.at)}`)
      throw new CopyError(
        `Which copy? npm run restore -- FOLDER\n  Those of the last nights:${copies.join('') || ' none'}`,
      )
    }
    const owner = existsSync(data) ? statSync(data) : undefined
    const { at, replaced } = await restoreData(folder, data)
    // The server runs as the folder's owner, and could not open what the administrator of the machine has put there.
    if (owner?.uid && process.getuid?.() === 0) execFileSync('chown', ['-R', `${owner.uid}:${owner.gid}`, data])
    console.log(
      `  ${at ? `The state of ${showDayTime(at)}` : `The state in ${folder}`} is in its place; start the server.`,
    )
    if (replaced) console.log(`  What was there before lies in ${replaced} for a week.`)
  },
}

commands[what]?.().catch((error: Error) => {
  const known = error instanceof CopyError || isDiskFault(error)
  console.error(known ? `  ${error.message}.` : error)
  process.exit(1)
})
