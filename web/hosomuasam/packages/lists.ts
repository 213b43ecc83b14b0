// What the page reads at its start: the newest packages and the settings, then all packages and their index.
import { redraw } from '#components/screens'
import { DEFAULT_SETTINGS } from '#hosomuasam/constants'
import { withAllFields, goiMoi } from '#hosomuasam/core/package'
import { page, seesAllPackages } from '#hosomuasam/page'
import {
  C_CH,
  C_CM,
  C_GOI,
  type ProcurementPackage,
  type IndexEntry,
  type ProcurementSettings,
} from '#records/procurement'
import { collection, db, limit, onSnapshot, orderBy, query, where } from '#utils/db'
import { instantOf } from '#utils/dates'
import { whenIdle } from '#utils/page/idle'
import { me } from '#utils/me'
import { mapInSlices } from '#utils/page/slices'
import { readInPieces, readMany, readWhole, type Conditions } from '#utils/lists/whole-collection'

/** Straight from the server: a company has hundreds of packages. */
const rowsOf = async <Row>(name: string, conditions?: Conditions) =>
  (await readMany<Row>(collection(db, name), conditions)).map(({ id, data }) => ({ ...data, id }))

type Row = (typeof page.packages)[number]
/** Each time is read once: thousands of packages are compared with each other, at every opening of one. */
const changed = new WeakMap<Row, number>()
function changedAt(pack: Row) {
  let at = changed.get(pack)
  if (at === undefined) changed.set(pack, (at = instantOf(pack.sua_luc)?.getTime() ?? 0))
  return at
}
export const lastChangedFirst = (packs: readonly Row[]): Row[] =>
  packs
    .map((pack) => ({ pack, at: changedAt(pack) }))
    .sort((a, b) => b.at - a.at)
    .map(({ pack }) => pack)

/** One package without a part of its own would stop the page for everybody. */
const whole = new WeakSet<Row>()
function completed(row: Row): Row {
  if (whole.has(row)) return row
  const pack = withAllFields(row, goiMoi(undefined))
  whole.add(pack)
  return pack
}
const MAX_READ = 60
const BATCH_SIZE = 500
const seen = (): Conditions => (seesAllPackages() ? [] : [['tao_boi', '==', me.id]])

/** Of each package its latest version: one may have been saved here while older answers were on their way. */
function take(...answers: Row[][]) {
  const latest = new Map<string, Row>()
  for (const row of answers.flat())
    if (!latest.has(row.id) || (row._ver ?? 0) > (latest.get(row.id)!._ver ?? 0)) latest.set(row.id, row)
  page.packages = lastChangedFirst([...latest.values()].filter(({ da_xoa }) => !da_xoa).map(completed))
}
async function newest(): Promise<Row[]> {
  const order = { orderBy: [{ field: { fieldPath: 'sua_luc' }, direction: 'DESCENDING' }], limit: MAX_READ }
  return (await readWhole(collection(db, C_GOI), seen(), order)).map(
    ({ id, data }) => ({ ...data, id }) as unknown as Row,
  )
}

/** What was changed last, here or elsewhere. */
export const loadLatestChanges = async () => take(await newest(), page.packages)

/** What colleagues save or hand over while the page is open. */
export const followPackages = () =>
  onSnapshot(
    query(collection(db, C_GOI), ...seen().map((one) => where(...one)), orderBy('sua_luc', 'desc'), limit(1)),
    ({ docs }) => {
      take(
        docs.map((one) => ({ ...one.data(), id: one.id }) as Row),
        page.packages,
      )
      redraw()
    },
    console.error,
  )

export async function taiDsGoi() {
  page.olderPackages = 'loading'
  try {
    const all: Row[] = []
    await readInPieces<ProcurementPackage>(collection(db, C_GOI), seen(), BATCH_SIZE, async (piece) => {
      await whenIdle(200)
      const found = await mapInSlices(piece, ({ id, data }) => {
        const pack = completed({ ...data, id })
        changedAt(pack) // here it holds nobody up
        return pack
      })
      all.push(...found)
    })
    const known = new Set(page.packages)
    const changedMeanwhile = await newest()
    take(
      changedMeanwhile,
      all,
      page.packages.filter((row) => !known.has(row)),
    )
    page.olderPackages = ''
  } catch (error) {
    page.olderPackages = 'failed'
    throw error
  }
}

let index: Promise<void> | undefined
let indexAt = 0
/** After these ms what colleagues have stored since is asked for: a page stays open for days. */
const MAX_AGE_MS = 60_000

/** The server keeps it with every save, of all departments. Without it nobody sees that a need is split. */
export function loadIndex(age = MAX_AGE_MS) {
  if (!index || Date.now() - indexAt >= age) {
    indexAt = Date.now()
    index = readIndex().catch((error: unknown) => {
      index = undefined
      throw error
    })
  }
  return index
}

async function readIndex() {
  const latest = page.packageIndex.reduce((last, { sua_luc }) => Math.max(last, instantOf(sua_luc)?.getTime() ?? 0), 0)
  const found = await rowsOf<IndexEntry>(C_CM, latest ? [['sua_luc', '>', new Date(latest)]] : [])
  const ids = new Set<string | undefined>(found.map(({ id }) => id))
  page.packageIndex = [...found, ...page.packageIndex.filter(({ id }) => !ids.has(id))]
}

/** The company's settings, and the signers that departments have saved as their own (`tp_CODE`). */
export async function loadSettings() {
  const found = await rowsOf<object>(C_CH)
  page.settings = { ...DEFAULT_SETTINGS, ...(found.find(({ id }) => id === 'chung') as Partial<ProcurementSettings>) }
  page.departmentSigners = Object.fromEntries(
    found.flatMap(({ id, ...rest }) => {
      const own = rest as (typeof page.departmentSigners)[string]
      return id.startsWith('tp_') ? [[own.pb?.ma || id.slice(3), own]] : []
    }),
  )
}
