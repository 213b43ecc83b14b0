// Supervision minutes: what tappers brought stands in them as it was weighed; they are completed by their last signature,
// whichever way it was given, and those who have to sign are told.
import { isDeepStrictEqual } from 'node:util'
import type { ListOptions } from '#backend/documents/admin'
import { sendPush, takeBackPush } from '#backend/outside/push'
import type { Backend, Data } from '#backend/services'
import { PRODUCTION } from '#giamsatmu/minutes/core/blocks'
import {
  chosenLots,
  DAYS_BACK,
  productionKinds,
  production,
  sourceOf,
  weighed,
} from '#giamsatmu/minutes/core/production'
import { awaitedRows, bbChuKyDu, bbDaCoChuKy, bbTrangThai } from '#giamsatmu/minutes/core/rights'
import { COL } from '#records/garden'
import { type ProductionBlock, SUPERVISION_MINUTES, type SupervisionMinutes } from '#records/supervision-minutes'
import { WEIGHINGS } from '#records/weighings'
import { addDays, showDay } from '#utils/dates'
import { daily, onWrite } from '#backend/jobs/index'

/**
 * One person may hold several rows; the set makes sure that he is counted once.
 */
const waitFor = (minutes: SupervisionMinutes) => [...new Set(awaitedRows(minutes).map(({ uid }) => uid))]

/**
 * Sent along with the reminder and given again when it is taken back, so both must build it here
 * in the same way.
 */
const called = (id: string) => ({ type: 'giamsat_ky', id })

const remind = (backend: Backend, id: string, minutes: SupervisionMinutes, to: string[]) =>
  sendPush(backend, {
    to,
    title: 'Biên bản giám sát chờ ký',
    body: `${minutes.soBienBan || minutes.maBienBan || id} · ${showDay(minutes.ngay)} · ${minutes.doiTen}`,
    data: called(id),
  })

// Deleted minutes and other states end at the first line. Complete signatures come before the
// reminder, so nobody is called to minutes that are already done. The reminder goes out only on
// the step from draft to waiting, not on later writes, and leaves out the person who confirmed.
onWrite(SUPERVISION_MINUTES, ({ backend, path, id, before, after: minutes }) => {
  if (minutes?.trangThai !== 'choKy') return
  if (bbChuKyDu(minutes)) return void backend.documents.update(path, { trangThai: 'hoanThanh' })
  if (before?.trangThai === 'nhap')
    return remind(
      backend,
      id,
      minutes,
      waitFor(minutes).filter((uid) => uid !== minutes.xacNhan?.uid),
    )
})

// Compares who had to sign before the write with who has to after it. In any other state the list
// is empty, so reopening, completing or deleting takes the reminder back from everybody still
// awaited. With u and v before and v after, u loses his.
onWrite(SUPERVISION_MINUTES, ({ backend, id, before, after }) => {
  const [asked, left] = [before, after].map((one) => (one?.trangThai === 'choKy' ? waitFor(one) : []))
  takeBackPush(
    backend,
    asked!.filter((uid) => !left!.includes(uid)),
    called(id),
  )
})

const blockOf = (minutes: object | null) => ((minutes as Data | null)?.[PRODUCTION] ?? {}) as ProductionBlock
/**
 * Just these parts are compared, so a changed comment in the block does not set off a new
 * calculation.
 */
const tablesOf = ({ nuoc, tap, _doiChieu }: ProductionBlock) => ({ nuoc, tap, _doiChieu })

/** Pages fill the tables from the weighings; whatever they send, these figures count, as they stand at that moment. */
onWrite(SUPERVISION_MINUTES, ({ backend: { documents }, path, before, after: minutes }) => {
  const [was, is] = [before, minutes].map((one) => tablesOf(blockOf(one)))
  if (!minutes || bbTrangThai(minutes) === 'hoanThanh' || bbDaCoChuKy(minutes)) return // as it was signed
  // An empty table counts as asked for; a block without any table is left alone.
  if (isDeepStrictEqual(was, is) || !productionKinds.some((kind) => is![kind])) return
  const { ngay: day, toId, diemGiao } = minutes
  const point = toId || diemGiao // either may be missing in older ones
  const block = blockOf(minutes)
  const slips = documents.list(WEIGHINGS, {
    where: [
      ['idbophan', '==', point],
      ['ngay', '>=', addDays(day, -DAYS_BACK)],
      ['ngay', '<=', day],
    ],
  })
  const lots = new Set(documents.list(COL.lo).map(({ id, data }) => data.idvc_danhmuc_lo || id))
  // Names come from the tables that the page sent; a worker whom it did not list appears under his
  // code.
  const names = new Map(productionKinds.flatMap((kind) => (is![kind] ?? []).map(({ ma, ten }) => [ma, ten])))
  const told = production(weighed(slips.map(({ data }) => data)), {
    day,
    // Without a choice of lots for this kind, every lot counts.
    counts: (lot, kind) => chosenLots(block, kind, day, point)?.includes(lot) ?? true,
    lotOf: (slip, kind) => sourceOf(slip, kind, (code) => lots.has(code)),
    nameOf: (worker) => names.get(worker) ?? worker,
  })
  // The old block is spread first, so that comments and stamps survive while the tables are
  // replaced. This write calls the handler again; with unchanged slips that run finds the same
  // figures and writes nothing, which ends the circle.
  if (!isDeepStrictEqual(told, is)) documents.update(path, { [PRODUCTION]: { ...block, ...told } })
})

/** Every morning, for as long as a signature is missing. */
daily('minutes to sign', '07:00', async (backend) => {
  const options: ListOptions = { where: [['trangThai', '==', 'choKy']] }
  await backend.documents.ready(SUPERVISION_MINUTES, options)
  const waiting = backend.documents.list(SUPERVISION_MINUTES, options)
  // Unlike the first reminder, this one also reaches the person who confirmed, if his signature is
  // missing.
  for (const { id, data } of waiting) await remind(backend, id, data, waitFor(data))
})
