// Saving the form: each block by itself, on top of what is stored at that moment. The first one makes the minutes.
import { reasonOf } from '#components/dialog'
import { redraw } from '#components/screens'
import { DOIS, doiName, toast, toName } from '#giamsatmu/page'
import { MINUTES_NUMBERS, SUPERVISION_MINUTES, type SupervisionMinutes } from '#records/supervision-minutes'
import { userName } from '#utils/current-user'
import {
  arrayUnion,
  collection,
  db,
  doc,
  FieldPath,
  getDocs,
  query,
  runTransaction,
  serverTimestamp,
  type Transaction,
  where,
} from '#utils/db'
import { documentId } from '#utils/text'
import { isOffline } from '#utils/when-saved'
import { BB_KHOI, BB_TO_GS, BLOCK_FIELDS, COMMENT } from './core/blocks'
import { _bbMaDiem, _bbMaDoi, codeStart, lastNumber, withNumber } from './core/code'
import { bbCoQuyen, blockOf, membership, whyNot } from './core/rights'
import { stamp } from './core/values'
import { bbList } from './list'
import { _uid, bbLoad, bbThuDOM, form, isTyped, mayEdit, place, placeChosen, storedBlock } from './minutes'

// ---- the code

/** The largest number that is in use for this beginning. */
async function numberInUse(start: string, day: string) {
  const found = await getDocs(query(collection(db, SUPERVISION_MINUTES), where('ngay', '==', day)))
  return lastNumber(
    start,
    found.docs.map((one) => (one.data() as SupervisionMinutes).maBienBan),
  )
}

/** Reads before it writes, as transactions ask; a number is given once, also when its minutes are deleted. */
async function takeNumber(transaction: Transaction, start: string, inUse: number) {
  const counter = doc(db, MINUTES_NUMBERS, documentId(start))
  const number = 1 + Math.max(inUse, Number((await transaction.get(counter)).get('so') ?? 0))
  return { code: withNumber(start, number), keep: () => transaction.set(counter, { so: number }) }
}

const startOf = (day: string, team: string, point: string, group: string) =>
  codeStart(day, _bbMaDoi(team, DOIS), _bbMaDiem(toName(point)), group)

/** A new code for minutes. */
export async function bbSinhMa(day: string, team: string, point: string, group: string) {
  const start = startOf(day, team, point, group)
  const inUse = await numberInUse(start, day)
  return runTransaction(db, async (transaction) => {
    const { code, keep } = await takeNumber(transaction, start, inUse)
    keep()
    return code
  })
}

// ---- one block

/** One for each day, group, team and reception point, whoever comes first. */
const newId = () => documentId(Object.values(place()).join('_'))

function begin(code: string): SupervisionMinutes {
  const { day, group, team, point } = place()
  const uid = _uid()
  const ten = userName()
  const { toTruongUid = uid, toTruongTen = ten, thanhVien = [{ uid, ten }], phanCong } = form.arranged
  return {
    maBienBan: code,
    ngay: day,
    toGiamSatId: group,
    toGiamSatTen: BB_TO_GS.find(({ id }) => id === group)?.ten ?? group,
    doiId: team,
    doiTen: doiName[team] || team,
    diemGiao: point,
    toId: point,
    toTen: toName(point) === point ? '' : toName(point),
    toTruongUid,
    toTruongTen,
    ...membership(thanhVien),
    phanCong,
    chuKy: {},
    trangThai: 'nhap',
    nguoiLap: ten,
    uid,
    createdAtMs: Date.now(),
    createdAt: serverTimestamp() as never,
  }
}

class Refused extends Error {}

/** Whether anything stands in the fields of a block: an empty one does not count as entered. */
const isFilled = (fields: object) =>
  Object.entries(fields).some(
    ([name, value]) =>
      !name.startsWith('_') &&
      !(value == null || value === '' || value === false || (Array.isArray(value) && !value.length)),
  )
/** Without a time of entry the block still waits for somebody. */
const stamped = (fields: object, stamps: object) => ({ ...fields, ...stamps, ...(!isFilled(fields) && { _luc: '' }) })

const blank = (block: string) => Object.fromEntries((BLOCK_FIELDS[block] ?? []).map(({ name }) => [name, '']))
async function write(block: string) {
  const uid = _uid()
  const stamps = { _boi: uid, _ten: userName(), _luc: stamp() }
  const entry = { khoi: block, boi: stamps._ten, uid, luc: stamps._luc }
  const sent = { ...form.typed[block] }
  const shown = bbThuDOM(block)
  const typed = Object.fromEntries(Object.keys(sent).map((field) => [field, shown[field]]))
  const comment = { [COMMENT]: shown[COMMENT] ?? '' }
  const { day, group, team, point } = place()
  const start = startOf(day, team, point, group)
  const inUse = form.id ? 0 : await numberInUse(start, day)
  const id = form.id || newId()

  const data = await runTransaction(db, async (transaction) => {
    const ref = doc(db, SUPERVISION_MINUTES, id)
    const stored = (await transaction.get(ref)).data() as SupervisionMinutes | undefined
    if (!stored && form.id) throw new Refused('Biên bản không còn')
    const refusal = whyNot(stored, uid, block)
    if (refusal) throw new Refused(refusal)
    const changes = { updatedAt: serverTimestamp(), updatedBy: uid }
    if (!stored) {
      const { code, keep } = await takeNumber(transaction, start, inUse)
      const made = { ...begin(code), [block]: stamped(shown, stamps), lichSu: [entry] }
      keep()
      transaction.set(ref, { ...made, ...changes })
      return made
    }
    // Others may have saved the same block since it was shown: only what was typed here goes on top.
    const before = blockOf(stored, block)
    const whole = bbCoQuyen(stored, uid, block)
    if (!whole && !(COMMENT in typed)) return stored // nothing of his own to add
    const next = whole ? stamped({ ...blank(block), ...before, ...typed }, stamps) : { ...before, ...comment }
    const path = whole ? new FieldPath(block) : new FieldPath(block, COMMENT)
    const value = whole ? next : comment[COMMENT]
    transaction.update(ref, path, value, 'lichSu', arrayUnion(entry), ...Object.entries(changes).flat())
    return { ...stored, [block]: next, lichSu: [...(stored.lichSu ?? []), entry] } as SupervisionMinutes
  })

  Object.assign(form, { id, data })
  const now = form.typed[block] ?? {}
  for (const [field, value] of Object.entries(sent)) if (now[field] === value) delete now[field]
}

/** With `quiet` it says nothing, and fails with the reason. */
export async function bbSaveBlock(block: string, quiet = false) {
  const fail = (message: string) => {
    if (quiet) throw new Refused(message)
    toast(message, 'err')
  }
  const refusal = whyNot(form.data, _uid(), block)
  if (refusal) return fail(refusal)
  if (!form.group) return fail('Chọn tổ giám sát')
  if (!form.team) return fail('Chọn đội sản xuất')
  if (!form.point) return fail('Chọn điểm sản xuất')
  if (form.loading || form.error) return fail('Chưa biết đã có biên bản hay chưa — bấm “Thử lại” rồi lưu')
  try {
    await write(block)
  } catch (error) {
    if (quiet) throw error
    console.error(error)
    const refused = /permission/i.test(`${(error as { code?: string }).code} ${error}`)
    if (refused) toast('Không đủ quyền ghi mục này', 'err')
    else toast(error instanceof Refused ? error.message : `Lỗi: ${reasonOf(error)}`, 'err')
    if (refused || error instanceof Refused) await bbLoad() // as it is stored now; what was typed stays
    return
  }
  if (quiet) return
  toast(`Đã lưu ${BB_KHOI[block]?.[0] ?? block}`, 'ok')
  redraw()
  await bbList()
}

/** Saves what still stands in the form; false when something stays there. */
export async function saveTyped() {
  for (const block of Object.keys(form.typed).filter((one) => Object.keys(form.typed[one]!).length))
    await bbSaveBlock(block)
  return !isTyped()
}

/** Every block that the person may edit, one after the other: only the first can make the minutes. */
export async function bbSave() {
  const blocks = Object.keys(BB_KHOI).filter(mayEdit)
  if (!placeChosen() || form.loading || form.error) return bbSaveBlock('m1') // which says what is missing
  if (!blocks.length) return toast('Bạn không có mục nào được nhập trong biên bản này', 'err')
  let saved = 0
  const failed: unknown[] = []
  for (const block of blocks) {
    const isTyped = Object.keys(form.typed[block] ?? {}).length > 0
    const given = (form.data ?? form.arranged).phanCong?.[block]
    if (!isTyped && storedBlock(block)._boi) saved += storedBlock(block)._luc ? 1 : 0
    // Nothing entered: it still waits for its member, or for whoever goes there.
    else if (!isTyped && ((given && given !== _uid()) || !isFilled(bbThuDOM(block)))) continue
    else if (failed.some(isOffline)) failed.push(failed[0])
    else
      try {
        await bbSaveBlock(block, true)
        saved++
      } catch (error) {
        console.error(error)
        failed.push(error)
      }
  }
  if (failed.length) {
    toast(`Đã lưu ${saved} mục, ${failed.length} mục lỗi`, 'err')
    toast(`Lỗi: ${reasonOf(failed[0])}`, 'err')
  } else if (saved) toast(`Đã lưu ${saved} mục`, 'ok')
  else toast('Chưa nhập mục nào', 'err')
  redraw()
  await bbList()
}
