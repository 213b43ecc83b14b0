// Saving the form: what was typed goes on top of what is stored at that moment, or waits on the device for the network.
import { whenSent } from '#utils/network'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { doiName, toName, toNameHT } from '#giamsatmu/page'
import { teamsByName } from '#giamsatmu/who-was-where'
import { showDay } from '#utils/dates'
import { rightNow } from '#utils/server/server-clock'
import { BB_KHOI, BB_TO_GS, COMMENT_FIELD } from './core/blocks'
import { pointPart, teamPart, codeStart } from './core/code'
import { inWords, isFilled } from './core/entered'
import { membership, whyNotSaved } from './core/rights'
import { minutesStamp } from './core/values'
import { wrongIn } from './fields'
import { bbList } from './list'
import {
  bbLoad,
  bbThuDOM,
  entryHere,
  form,
  isTyped,
  keepTyped,
  whenLookedUp,
  mayEdit,
  mayEditField,
  minutesId,
  chosenPlace,
  placeChosen,
  storedBlock,
} from './minutes'
import { minutesEntry, newCode, Refused } from './minutes-entry'
import { isEqual } from '#utils/together/merge'

const startOf = (day: string, team: string, point: string, group: string) =>
  codeStart(day, teamPart(team, teamsByName(day)), pointPart(toName(point)), group)

/** A new code for minutes. */
export const bbSinhMa = (day: string, team: string, point: string, group: string) =>
  newCode(startOf(day, team, point, group), day)

/** What minutes begin with, whoever comes first. */
function first() {
  const { day, group, team, point } = chosenPlace()
  const uid = me.id
  const name = me.name
  const { toTruongUid = uid, toTruongTen = name, thanhVien = [{ uid, ten: name }], phanCong } = form.arranged
  return {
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
    trangThai: 'nhap' as const,
    nguoiLap: name,
    uid,
    createdAtMs: rightNow(),
  }
}

/** An entry is known by its time: two of one second would be one. */
let last = 0
const nextStamp = () => minutesStamp((last = Math.max(rightNow(), last + 1000)))

/** Sends the blocks as one entry. False: they wait on the device. Fails with what was refused. */
export async function sendBlocks(blocks: readonly string[]): Promise<boolean> {
  const luc = nextStamp()
  const { typed, seen } = form // other minutes, opened meanwhile, have their own
  const sent = Object.fromEntries(blocks.map((block) => [block, { ...typed[block] }]))
  const entered = blocks.map((block) => {
    const shown = bbThuDOM(block)
    const fields = Object.fromEntries(Object.keys(sent[block] ?? {}).map((field) => [field, shown[field]]))
    return [block, { fields, seen: { ...form.seen[block] }, luc }] as const
  })
  const { day, group, team, point } = chosenPlace()
  const entry = {
    id: minutesId(),
    known: !!form.data,
    first: first(),
    start: startOf(day, team, point, group),
    blocks: Object.fromEntries(entered),
  }
  const title = `Biên bản giám sát ${toNameHT(point)} · ${showDay(day)}`
  let refused: Record<string, string> = {}
  try {
    return await minutesEntry.save(entry, {
      title,
      says: ({ blocks }) => Object.entries(blocks).map(([block, { fields }]) => inWords(block, fields)),
      place: `/app-giamsatmu?tab=bb&bb=${encodeURIComponent(entry.id)}`,
    })
  } catch (error) {
    refused = error instanceof Refused ? error.blocks : Object.fromEntries(blocks.map((block) => [block, '']))
    throw error
  } finally {
    for (const block of blocks.filter((one) => !(one in refused))) {
      const now = typed[block] ?? {}
      for (const [field, value] of Object.entries(sent[block] ?? {}))
        if (isEqual(now[field], value)) {
          delete now[field]
          delete seen[block]?.[field]
        } else if (seen[block]) seen[block][field] = value // typed on: from what was just saved
    }
    keepTyped()
  }
}
const waits = () => `Đã lưu trên máy, sẽ gửi ${whenSent()}.`

/** With `quiet` it says nothing, and fails with the reason. */
export async function bbSaveBlock(block: string, quiet = false) {
  await whenLookedUp()
  const fail = (message: string) => {
    if (quiet) throw new Refused({ [block]: message })
    showToast(message, 'error')
  }
  const refusal = whyNotSaved(form.data, me.id, block) || wrongIn(block)
  if (refusal) return fail(refusal)
  if (!form.group) return fail('Chọn tổ giám sát')
  if (!form.team) return fail('Chọn đội sản xuất')
  if (!form.point) return fail('Chọn điểm sản xuất')
  if (form.loading || form.error) return fail('Chưa biết đã có biên bản hay chưa — bấm “Thử lại” rồi lưu')
  let arrived
  try {
    arrived = await sendBlocks([block])
  } catch (error) {
    if (quiet) throw error
    console.error(error)
    const refused = /permission/i.test(`${(error as { code?: string }).code} ${error}`)
    if (refused) showToast('Không đủ quyền ghi mục này', 'error')
    else showToast(error instanceof Refused ? error.message : `Lỗi: ${reasonOf(error)}`, 'error')
    if (refused || error instanceof Refused) await bbLoad() // as it is stored now; what was typed stays
    return
  }
  if (quiet) return
  if (arrived) showToast(`Đã lưu ${BB_KHOI[block]?.[0] ?? block}`, 'success')
  else showToast(waits(), 'info')
  redraw()
  await bbList()
}

/** Saves what still stands in the form; false when something stays there, or on the device. */
export async function saveTyped() {
  for (const block of Object.keys(form.typed).filter((one) => Object.keys(form.typed[one]!).length))
    await bbSaveBlock(block)
  return !isTyped() && !entryHere()
}

/** Every block that the person may edit, in one go. */
export async function bbSave() {
  await whenLookedUp()
  const isNew = (block: string) => Object.keys(form.typed[block] ?? {}).length > 0
  // The production side has its comments on the items of others.
  const open = Object.keys(BB_KHOI).filter((block) => mayEditField(block, COMMENT_FIELD))
  const blocks = open.filter((block) => mayEdit(block) || isNew(block))
  if (!placeChosen() || form.loading || form.error) return bbSaveBlock('m1') // which says what is missing
  if (!open.length) return showToast('Bạn không có mục nào được nhập trong biên bản này', 'error')
  const given = (form.data ?? form.arranged).phanCong ?? {}
  const before = blocks.filter((block) => !isNew(block) && storedBlock(block)._boi)
  // Nothing entered: it still waits for its member, or for whoever goes there.
  const due = blocks.filter(
    (block) =>
      isNew(block) ||
      (!before.includes(block) && !(given[block] && given[block] !== me.id) && isFilled(bbThuDOM(block))),
  )
  let saved = before.filter((block) => storedBlock(block)._luc).length
  let arrived = true
  let problem: unknown
  if (due.length)
    try {
      arrived = await sendBlocks(due)
      saved += due.length
    } catch (error) {
      console.error(error)
      problem = error
      const failed = error instanceof Refused ? Object.keys(error.blocks).length : due.length
      saved += due.length - failed
      showToast(`Đã lưu ${saved} mục, ${failed} mục lỗi`, 'error')
      showToast(`Lỗi: ${reasonOf(error)}`, 'error')
    }
  if (!problem)
    if (!arrived || entryHere()) showToast(waits(), 'info')
    else if (saved) showToast(`Đã lưu ${saved} mục`, 'success')
    else showToast('Chưa nhập mục nào', 'error')
  redraw()
  await bbList()
}
