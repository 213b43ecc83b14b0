// The minutes in the form: found by day, group, team and reception point, and written block by block.
// What somebody types lies over the stored record until its block is saved.
import { ask, askToDrop } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { keptForm } from '#components/forms/field-form'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { pointLabel } from '#utils/map/reception-points'
import { dates } from '#giamsatmu/page'
import { pointsOf } from '#giamsatmu/who-was-where'
import { type MinutesMember, SUPERVISION_MINUTES, type SupervisionMinutes } from '#records/supervision-minutes'
import { today } from '#utils/dates'
import { collection, db, doc, getDocs, getDocsFromCache, query, type QuerySnapshot, where } from '#utils/db'
import { networkIsAway } from '#utils/network'
import { onChanged } from '#utils/news'
import { readWaiting, waitingEntries } from '#utils/offline/outbox'
import { getDocSoon } from '#utils/lists/read-soon'
import { byText, documentId } from '#utils/text'
import { isOffline } from '#utils/documents/when-saved'
import { BLOCK_FIELDS, PRODUCTION } from './core/blocks'
import { laidOver } from './core/entered'
import { bbCoQuyen, bbCoQuyenO, bbTrangThai, blockOf } from './core/rights'
import { readTime } from './core/values'
import { MINUTES_KIND, type MinutesEntry, pointOf } from './minutes-entry'
import { bbDangBan } from './overlay'

/** What the leader arranges before the first block is saved. */
interface Arranged {
  toTruongUid?: string
  toTruongTen?: string
  thanhVien?: MinutesMember[]
  phanCong: Record<string, string>
}

/** A lot from which latex came on the day, by kind. */
export interface DayLot {
  code: string
  label: string
  nuoc: boolean
  tap: boolean
}

/** The form or the list. */
export const panes = { shown: 'lap' as 'lap' | 'ds' }

export const form = {
  group: '',
  team: '',
  point: '',
  /** Empty while the minutes do not exist. */
  id: '',
  data: null as SupervisionMinutes | null,
  loading: false,
  /** Why the look-up was refused: until it succeeds nothing can be saved. */
  error: '',
  /** The server has not said yet whether there are minutes: what is entered goes on top of them. */
  unasked: false,
  /** The lots of the day, for the choice of those that count, and whether it is open. */
  dayLots: [] as DayLot[],
  lotPanel: false,
  /** While the minutes are confirmed: the number that they get. */
  number: '',
  /** By block and field. */
  typed: {} as Record<string, Record<string, unknown>>,
  /** What these fields showed before. */
  seen: {} as Record<string, Record<string, unknown>>,
  arranged: { phanCong: {} } as Arranged,
}

/** The record, or what has been arranged for it. */
export const currentMinutes = (): Partial<SupervisionMinutes> => form.data ?? form.arranged

export const chosenPlace = () => ({
  day: dates.bbNgay || today(),
  group: form.group,
  team: form.team,
  point: form.point,
})
export const placeChosen = () => !!(form.group && form.team && form.point)

/** Reception points of a team, or all, as they were on a day, in the order of their names; `own` may have gone to another team since. */
export const pointChoices = (team: string, day: string, own = '') =>
  pointsOf('', day)
    .filter(({ idphongban, idbophan }) => !team || idphongban === team || idbophan === own)
    .sort(byText(({ ten_to, idbophan }) => ten_to || idbophan))
    .map(({ idbophan, ten_to }) => ({ value: idbophan, label: pointLabel(ten_to || idbophan) }))

export const mayBegin = () => me.sees('open.giamsatmu')
/** Without minutes, whoever may begin them fills in the form. */
export const mayFill = () => me.writes && (!!form.data || form.unasked || mayBegin())
/** Fields can be filled in once it is known whether there are minutes already. */
const isOpen = () => mayFill() && !form.loading && !form.error
export const mayEdit = (block: string) => isOpen() && bbCoQuyen(form.data, me.id, block)
export const mayEditField = (block: string, field: string) => isOpen() && bbCoQuyenO(form.data, me.id, block, field)

// ---- what the form shows

/** One for each day, group, team and reception point, whoever comes first. */
export const minutesId = () => form.id || documentId(Object.values(chosenPlace()).join('_'))

/** What this person has saved here and the server has not yet, or has refused. */
export const entryHere = (refused = false) =>
  waitingEntries.find(
    ({ kind, data, problem }) =>
      kind === MINUTES_KIND && (data as MinutesEntry).id === minutesId() && !!problem === refused,
  )

/** With what waits on the device. */
export function storedBlock(block: string) {
  const stored = blockOf(form.data, block)
  const { first, blocks } = (entryHere()?.data ?? {}) as Partial<MinutesEntry>
  const entered = blocks?.[block]
  if (!entered || !first) return stored
  const by = { uid: first.uid, ten: first.nguoiLap }
  return { ...stored, ...laidOver(block, stored, entered, by), _boi: by.uid, _ten: by.ten, _luc: entered.luc }
}
/** From the confirmation on the sheet shows what is signed: text that can no longer be saved does not stand in it. */
export const typedIn = (block: string, field = '') =>
  bbTrangThai(form.data) === 'nhap' || bbCoQuyenO(form.data, me.id, block, field) ? form.typed[block] : undefined
export const valueOf = (block: string, field: string) =>
  String(typedIn(block, field)?.[field] ?? storedBlock(block)[field] ?? '')

export function typeField(block: string, field: string, value: unknown) {
  const seen = (form.seen[block] ??= {})
  if (!(field in seen)) seen[field] = storedBlock(block)[field] ?? ''
  ;(form.typed[block] ??= {})[field] = value
  keepTyped()
}

/** The block's fields as they are stored. */
export function bbThuDOM(block: string): Record<string, unknown> {
  const fields = { ...storedBlock(block), ...form.typed[block] }
  for (const { name, kind } of BLOCK_FIELDS[block] ?? [])
    fields[name] = kind === 'time' ? (readTime(valueOf(block, name)) ?? '') : valueOf(block, name).trim()
  return fields
}

export const isTyped = () => Object.values(form.typed).some((fields) => Object.keys(fields).length)
/** Does the sheet show text that is not stored? */
export const showsTyped = () =>
  !!entryHere() ||
  Object.entries(form.typed).some(([block, fields]) => Object.keys(fields).some((field) => typedIn(block, field)))
/** Before other minutes come into the form. */
export const mayLeave = async () => !isTyped() || (await askToDrop())

// ---- over a reload

const kept = keptForm({
  name: 'giamsat/bienban',
  read: () => ({ ...chosenPlace(), typed: form.typed, seen: form.seen, arranged: form.arranged }),
  restore({ day, ...state }: ReturnType<typeof chosenPlace> & Pick<typeof form, 'typed' | 'seen' | 'arranged'>) {
    dates.bbNgay = day
    Object.assign(form, state)
  },
})
/** What is typed lies on the device until it is saved, or dropped on purpose. */
export function keepTyped() {
  if (isTyped() || (form.arranged.thanhVien && !form.data && !entryHere())) return kept.keepSoon()
  typedSince = ''
  kept.drop()
}
/** Since when the text has lain there that came back with the page. */
export let typedSince = ''
export async function takeBack() {
  typedSince = await kept.takeBack(() => isTyped() || !!form.id)
  await readWaiting()
  // Nothing is half typed: the page goes on with what waits here for the network.
  const entry = waitingEntries.filter(({ kind }) => kind === MINUTES_KIND).at(-1)?.data as MinutesEntry | undefined
  if (typedSince || !entry || placeChosen()) return
  const { ngay, toGiamSatId, doiId, diemGiao } = entry.first
  if (ngay === today()) Object.assign(form, { group: toGiamSatId, team: doiId, point: diemGiao })
}

// ---- opening

/** Forgets what stands in the form, but not where it is about. */
export function empty() {
  kept.drop()
  typedSince = ''
  const none = { typed: {}, seen: {}, arranged: { phanCong: {} } }
  Object.assign(form, { id: '', data: null, ...none, error: '', unasked: false, dayLots: [] })
}
/** What was typed before the place was known belongs to whatever is found there. */
const goOn = ({ typed, seen, arranged }: typeof form) => {
  const at = typedSince
  empty()
  typedSince = at
  Object.assign(form, { typed, seen, arranged })
  keepTyped()
}

/** All of today's: the SDK answers with them where the network is gone. */
export const readDay = () => getDocs(query(collection(db, SUPERVISION_MINUTES), where('ngay', '==', today())))

let asked = 0
let shownPlace = ''
const placeKey = () => Object.values(chosenPlace()).join('|')
const isComplete = (key: string) => key.split('|').every(Boolean)

/**
 * Looks up the minutes of the chosen day, group, team and reception point. Read again for the same place, what was typed
 * stays.
 */
export const bbLoad = () => (looking = lookUp())
/** Whoever saves at once waits for it: it is over within seconds, with a network or without. */
export const whenLookedUp = () => looking
let looking: Promise<void> = Promise.resolve()

async function lookUp() {
  if (bbDangBan()) return
  const mine = ++asked
  const { day, group, team, point } = chosenPlace()
  const isOther = placeKey() !== shownPlace
  if (isOther && isComplete(shownPlace)) empty()
  else if (isOther) goOn(form)
  shownPlace = placeKey()
  // Read again, the form stays open under the hands of who works in it.
  Object.assign(form, { error: '', loading: isOther && placeChosen(), lotPanel: false })
  redraw()
  if (!placeChosen()) return
  const same = query(collection(db, SUPERVISION_MINUTES), where('ngay', '==', day), where('toGiamSatId', '==', group))
  const take = (found: QuerySnapshot) => {
    const all = found.docs.map((one) => ({ id: one.id, data: one.data() as SupervisionMinutes }))
    const one = all.find(({ data }) => data.doiId === team && pointOf(data) === point)
    if (isOther && one && !form.data && isTyped())
      showToast('Điểm này đã có biên bản. Xem lại nội dung vừa nhập trước khi lưu.', 'info')
    form.unasked = found.metadata.fromCache
    if (one || !form.unasked) Object.assign(form, { id: one?.id ?? '', data: one?.data ?? null })
  }
  const answer = getDocs(same)
  try {
    const late = new Promise((done) => setTimeout(done, networkIsAway() ? 0 : TIMEOUT_MS))
    const found = await Promise.race([answer, late.then(() => getDocsFromCache(same))])
    if (mine !== asked) return
    take(found)
    if (form.unasked)
      void answer.then(
        (one) => {
          if (mine !== asked || one.metadata.fromCache || bbDangBan()) return
          take(one)
          redraw()
        },
        (error: unknown) => console.warn('biên bản:', error),
      )
  } catch (error) {
    console.warn('biên bản:', error)
    if (mine === asked && isOffline(error)) form.unasked = true
    else if (mine === asked && !form.data) form.error = reasonOf(error) // else the form goes on with what it has
  }
  const first = !form.data && (entryHere()?.data as MinutesEntry | undefined)?.first
  if (first && !form.arranged.thanhVien) {
    const { toTruongUid, toTruongTen, thanhVien, phanCong } = first
    form.arranged = { toTruongUid, toTruongTen, thanhVien, phanCong }
  }
  if (mine === asked) form.loading = false
  redraw()
}

/** Who stands in the garden starts to write: the server may answer meanwhile, ms. */
const TIMEOUT_MS = 3000
globalThis.addEventListener?.('online', () => form.unasked && void bbLoad())
onChanged('supervisionMinutes', ({ id, data }) => {
  const { day, group, team, point } = chosenPlace()
  const isHere = [data.ngay, data.toGiamSatId, data.doiId, pointOf(data)].join() === [day, group, team, point].join()
  if (isHere) Object.assign(form, { id, data, unasked: false })
})

let formDay = dates.bbNgay
/** Over midnight an empty form of today goes on to the new day. True: the minutes of that day must be looked up. */
export function turnDay() {
  const before = formDay
  if (before === today() || bbDangBan() || form.loading) return false
  formDay = today()
  if (dates.bbNgay !== before || form.data || isTyped() || form.arranged.thanhVien) return false
  dates.bbNgay = formDay
  return true
}

/** Opens minutes by their id. */
export async function bbMo(id: string) {
  if (bbDangBan() || !(await mayLeave())) return
  const mine = ++asked
  form.loading = true // until then the form is that of other minutes
  redraw()
  let data: SupervisionMinutes | undefined
  try {
    data = (await getDocSoon(doc(db, SUPERVISION_MINUTES, id))).data() as typeof data
  } catch (error) {
    return showToast(`Lỗi tải: ${reasonOf(error)}`, 'error')
  } finally {
    if (mine === asked) form.loading = false
    redraw()
  }
  if (bbDangBan() || mine !== asked) return
  if (!data) return showToast('Biên bản không còn', 'error')
  empty()
  dates.bbNgay = data.ngay
  Object.assign(form, { id, data, lotPanel: false })
  Object.assign(form, { group: data.toGiamSatId, team: data.doiId, point: pointOf(data) })
  shownPlace = placeKey()
  panes.shown = 'lap'
  redraw()
  scrollTo({ top: 0, behavior: 'smooth' })
}

/** New minutes of today; group and team stay. */
export async function bbMoi() {
  if (bbDangBan() || !(await mayLeave())) return
  empty()
  dates.bbNgay = today()
  form.point = ''
  panes.shown = 'lap'
  await bbLoad()
}

/** What is not stored anywhere yet may have been typed under the wrong day or point. */
async function comesAlong() {
  if (form.data || entryHere()) return false
  if (!isTyped()) return !!form.arranged.thanhVien
  return ask({
    title: 'Mang nội dung vừa nhập theo?',
    text: 'Nội dung này chưa được lưu ở đâu. Mang theo thì nó thuộc biên bản của ngày, tổ và điểm vừa chọn.',
    yes: 'Mang theo',
    no: 'Không',
  })
}

/** Another day, group, team or point; what was typed is asked for first. False: everything stays as it was. */
export async function choosePlace(choice: Partial<Record<'day' | 'group' | 'team' | 'point', string>>) {
  const carries = !bbDangBan() && placeChosen() && (await comesAlong())
  if (bbDangBan() || (placeChosen() && !carries && !(await mayLeave()))) {
    redraw()
    return false
  }
  const { day, ...rest } = choice
  if (day) dates.bbNgay = day
  if (carries) {
    shownPlace = ''
    // Kilograms and lots are those of the place before.
    const texts = BLOCK_FIELDS[PRODUCTION]!.map(({ name }) => name)
    const weighed = form.typed[PRODUCTION] ?? {}
    for (const field of Object.keys(weighed)) if (!texts.includes(field)) delete weighed[field]
  } else if (placeChosen()) Object.assign(form, { typed: {}, seen: {} })
  Object.assign(form, rest)
  keepTyped()
  await bbLoad()
  return true
}
