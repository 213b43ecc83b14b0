// The fertiliser programme: teams plan and record what lies in their charge, the page's administrators decide and approve.
import {
  DIARY_HELD,
  type DiaryRow,
  DOSES_HELD,
  FERTILISER_APPROVALS,
  FERTILISER_CONFIG,
  FERTILISER_DIARY,
  FERTILISER_HISTORY,
  FERTILISER_PLANS,
  FERTILISER_RECEIPTS,
  type FertiliserReceipt,
  type LotPlan,
  PLANS_HELD,
  RECEIPTS_HELD,
} from '#records/fertiliser'
import { COL } from '#records/garden'
import type { Lot } from '#records/lots'
import { _loKeyOf } from '#sanluong/core/lot-key'
import { _arr4, cocauCongTy, khacDanhMuc, overdose, planId, thucHien } from '#sanluong/fertiliser/calculations'
import { TEN } from '#sanluong/fertiliser/constants'
import { beyondLot } from '#sanluong/lots/core/worked-area'
import { showNumber, sum } from '#utils/numbers'
import { signs } from '#backend/rules/authors'
import { ledThen } from './own-work'
import { chargesOf, inCharge, isAtItsTeam } from './garden'
import type { Ask, Rules } from '#backend/rules/index'
import { fertilisedLot, hadLotThen, keepsAuthor, lotOf } from './lot-records'
import { changed, isNotAhead, staff } from '#backend/rules/people'
import { insist, noted } from '#backend/rules/refusal'

const read = (ask: Ask) => !!staff(ask)
const admin = (ask: Ask) => ask.may('garden.manage')

const codeOf = (unit: Ask['doc'] | undefined) => String(unit?.prefix ?? unit?.maLoPrefix ?? '').toUpperCase()
const teamCode = (ask: Ask, teamId: unknown) =>
  codeOf(teamId ? (ask.get(`${COL.doi}/${teamId as string}`) ?? undefined) : undefined)

/** Vouchers and imports of former years name their team by its code alone. */
function withTeam(ask: Ask, record: Ask['doc']) {
  if (!record || record.idphongban || !record.doi) return record
  const unit = ask.earlier(COL.doi, 'ten_doi', '>=', '').find((one) => codeOf(one) === record.doi)
  return unit ? { ...record, idphongban: unit.idphongban ?? unit.id } : record
}

/** Who has only a point in charge writes for the team that the point belongs to. */
const isOfPoint = (ask: Ask, record: NonNullable<Ask['next']>) =>
  !record.idbophan || inCharge(ask, { idphongban: record.idphongban }) || isAtItsTeam(ask, record)

/** Balances count by the team's code, the diary by the lot: neither may name somebody else's beside one's own team. */
function isHonest(ask: Ask) {
  const next = withTeam(ask, ask.next)
  if (!next) return true
  const lot = lotOf(ask, next.loCode)
  return (
    teamCode(ask, next.idphongban) === next.doi &&
    isOfPoint(ask, next) &&
    (!next.loKey || next.loKey === _loKeyOf(next.loCode)) &&
    (!lot || inCharge(ask, lot) || hadLotThen(ask, next.loCode, next.ngay))
  )
}

/** A lot may have gone to another team or point since: its people of now go on with what there is of it. */
const inheritsLot = (ask: Ask, record: NonNullable<Ask['doc']>) =>
  !!ask.doc &&
  ['idphongban', 'idbophan', 'doi'].every((name) => record[name] === ask.doc![name]) &&
  inCharge(ask, lotOf(ask, record.loCode))

/** All teams, or what both the stored and the new record name as one's own. */
const ownLot = (ask: Ask) =>
  admin(ask) ||
  ask.may('garden.edit') ||
  (!!staff(ask) &&
    [ask.doc, ask.next].every(
      (record) => !record || inCharge(ask, withTeam(ask, record)) || inheritsLot(ask, record),
    ) &&
    isHonest(ask))

/** Who has one point of a team in charge also enters what the team received. */
const receives = (ask: Ask) =>
  !ask.doc &&
  !!ask.next?.idphongban &&
  !!staff(ask) &&
  isHonest(ask) &&
  ask.earlier(COL.to, 'idphongban', '==', ask.next.idphongban).some((point) => inCharge(ask, point))

/** A leader has handed the team over while his rows and vouchers of before waited for a line. */
const wasHis = (ask: Ask) =>
  !ask.doc &&
  !!ask.next?.idphongban &&
  !!staff(ask) &&
  ledThen(ask, ask.next.idphongban, ask.next.ngay) &&
  teamCode(ask, ask.next.idphongban) === ask.next.doi
const lotWasHis = (ask: Ask) => wasHis(ask) && lotOf(ask, ask.next!.loCode)?.idphongban === ask.next!.idphongban

const stateOf = (ask: Ask, record: Ask['doc']) =>
  (record && ask.get(`${FERTILISER_APPROVALS}/${record.nam}__${record.doi}`)?.trangThai) || 'lap'

/** A team's approval names the team whose code it holds, and is not for who has only a point of it in charge. */
const ownTeam = (ask: Ask) => {
  const { idphongban = '', doi = '', nam } = (ask.next ?? {}) as { idphongban?: string; doi?: string; nam?: number }
  const code = teamCode(ask, idphongban)
  return (
    !!staff(ask) &&
    !!code &&
    code === doi &&
    ask.id === `${nam}__${doi}` &&
    (ask.may('garden.edit') || inCharge(ask, { idphongban }))
  )
}
/** What a team does itself: hand in, withdraw, and open an approved plan again for adjustment. */
const OWN_STEPS: Record<string, string> = { lap: 'cho', cho: 'lap', duyet: 'lap' }

/** Of the year and lot that its id names, and no larger than the catalogue has it: the company's limits are shares of that. */
function keepsCatalog(ask: Ask) {
  const { id, doc, next } = ask
  const plan = next as LotPlan | null
  const names = changed(ask)
  if (!plan || admin(ask)) return true
  const lot = lotOf(ask, plan.loCode) as Lot | null
  if (!doc && (!lot || id !== planId(plan.nam, _loKeyOf(plan.loCode)))) return false
  // What the company plans for a lot is not the team's to change: a new plan takes it over from last year's.
  const last = () =>
    [plan.loKey, ...(lot?.maCu ?? []).map(_loKeyOf)]
      .map((key) => ask.get(`${FERTILISER_PLANS}/${planId(plan.nam - 1, key)}`) as LotPlan | null)
      .find(Boolean)
  if (names.includes('cocauKH') && (doc || (plan.cocauKH && plan.cocauKH !== cocauCongTy(last())))) return false
  if (doc && names.some((name) => name === 'nam' || name === 'loCode')) return false
  const against = names.includes('dt') || names.includes('vc') ? khacDanhMuc(plan, lot) : ''
  return insist(!against, `${against}. Sai thì nhờ phòng Kỹ thuật sửa danh mục lô.`)
}

/**
 * The programme's progress adds these hectares up by the lot's key: of one record, and of all that the lot got in an
 * application.
 */
function isPossibleWork(ask: Ask) {
  const { doc, next, find } = ask
  if (!next || admin(ask) || !changed(ask).some((name) => /^(dtBon|loCode|loKey|lan|nam|bao)$/.test(name))) return true
  const lot = fertilisedLot(ask, next)
  insist(doc ? !doc.loKey || !!next.loKey : !!next.loKey && !!lot, 'Lô không có trong danh mục.')
  const key = next.loKey || _loKeyOf(next.loCode) // rows of before have none
  const rows = find(FERTILISER_DIARY, 'loKey', '==', key).filter(({ nam }) => nam === next.nam)
  const most = (row: typeof next) => {
    const lots = thucHien([...rows, row] as unknown as DiaryRow[])
    return Math.max(Number(row.dtBon) || 0, ...Object.values(lots).flatMap(({ ha }) => Object.values(ha)))
  }
  const tooMuch = overdose(next as unknown as DiaryRow)
  insist(!tooMuch || (doc && overdose(doc as unknown as DiaryRow)), tooMuch)
  const worked = most(next)
  const beyond = beyondLot(worked, lot?.area)
  return insist(!beyond?.impossible || (!!doc && worked < most(doc)), beyond?.text ?? '')
}

const kilos = (rows: readonly FertiliserReceipt[], kind: number) => sum(rows.map(({ kg }) => _arr4(kg)[kind]!))
/** What of each kind a team received and has not handed on, by these vouchers. */
const leftOf = (team: unknown, book: readonly FertiliserReceipt[]) => {
  const received = book.filter(({ doi }) => doi === team)
  const given = book.filter(({ loai, tuDoi }) => loai === 'dieuchuyen' && tuDoi === team)
  return TEN.map((_, kind) => kilos(received, kind) - kilos(given, kind))
}
const bookOf = ({ find }: Ask, years: readonly number[]) =>
  years.flatMap((year) => find(FERTILISER_RECEIPTS, 'nam', '==', year)) as unknown as FertiliserReceipt[]

/**
 * The team that takes fertiliser over writes that down: never more than the other one received, this year or the last, and
 * has not handed on since. The year of a voucher is its writer's word: what left by one of next year has left.
 */
function wasThere(ask: Ask) {
  const { loai, doi, tuDoi, nam, kg } = (ask.next ?? {}) as Partial<FertiliserReceipt>
  if (ask.doc || loai !== 'dieuchuyen' || admin(ask)) return true
  const isOther = !!tuDoi && tuDoi !== doi && tuDoi === tuDoi.trim().toUpperCase()
  if (!nam || !isOther) return noted(false, 'of no year, of no team, or of its own')
  const received = ask.find(FERTILISER_RECEIPTS, 'doi', '==', tuDoi) as unknown as FertiliserReceipt[]
  if (!received.some((voucher) => voucher.nam <= nam + 2)) return true // it does not keep this book
  const book = bookOf(ask, [nam - 1, nam, nam + 1, nam + 2])
  const years = [nam, nam + 1, nam + 2].map((year) =>
    leftOf(
      tuDoi,
      book.filter((voucher) => voucher.nam <= year),
    ),
  )
  const left = TEN.map((_, kind) => Math.min(...years.map((kilograms) => kilograms[kind]!)))
  const short = left.findIndex((there, kind) => (_arr4(kg)[kind] ?? 0) > there + 1)
  const there = showNumber(Math.max(0, left[short] ?? 0))
  return insist(short < 0, `${TEN[short] ?? ''}: đội ${tuDoi} chỉ còn ${there} kg đã nhận để điều chuyển.`)
}

/** Nor does the voucher go by which a team received what it has handed on: both would have it. */
function isStillThere(ask: Ask) {
  const { doi, nam } = (ask.doc ?? {}) as Partial<FertiliserReceipt>
  if (ask.next || !nam || admin(ask)) return true
  const book = bookOf(ask, [nam - 1, nam, nam + 1])
  const [had, left] = [[...book, ask.doc as unknown as FertiliserReceipt], book].map((rows) => leftOf(doi, rows))
  const short = left!.findIndex((there, kind) => there < -1 && had![kind]! >= -1)
  const words = `${TEN[short] ?? ''}: đội ${doi} đã điều chuyển phân của phiếu này. Nhập phiếu đúng trước, rồi xoá phiếu sai.`
  return insist(short < 0, words)
}

/** A page that turned to another year meanwhile would take the old year's approval along. */
const isOfItsYear = ({ id, next }: Ask) =>
  insist(!next || id === `${next.nam as number}__${next.doi as string}`, 'Năm vừa đổi trên trang. Bấm ↻ rồi làm lại.')

/** Who handed a plan in, and who approved it, is whoever does so. */
function signsStep(ask: Ask) {
  const { doc, next } = ask
  if (!next || next.trangThai === doc?.trangThai) return true
  if (next.trangThai === 'cho') return signs(ask, next.guiBy, next.guiByName)
  return next.trangThai !== 'duyet' || signs(ask, next.duyetBy, next.duyetByName)
}

/** Of what was approved, handed in or entered, the history says why it changed: the line stands in the same commit. */
const tellsWhy = ({ doc, next, stored }: Ask, lot?: unknown) => {
  const { doi: team } = (next ?? doc)!
  return noted(
    stored(FERTILISER_HISTORY).some(({ doi, loKey, lyDo }) => !!lyDo && doi === team && (!lot || loKey === lot)),
    'a change without a reason in the history',
  )
}
const wasApproved = (ask: Ask, { nam, doi }: NonNullable<Ask['doc']>) =>
  !!ask.get(`${FERTILISER_APPROVALS}/${nam as number}__${doi as string}`)?.daDuyet

const DELETED = { xoaKhId: FERTILISER_PLANS, xoaNkId: FERTILISER_DIARY }
/** An import never brings back what a line says was deleted: it stands beside the deletion itself. */
const tellsTrue = ({ next, get, after }: Ask) =>
  Object.entries(DELETED).every(([name, collection]) => {
    const path = `${collection}/${next?.[name] as string}`
    return !next?.[name] || (!!get(path) && !after(path))
  })

/** Who plans or records nothing has nothing to tell. */
function hasPart(ask: Ask) {
  const { teams, points } = chargesOf(ask)
  // Whose voucher arrives after he has handed over his team has none left.
  const records = () => ask.stored(FERTILISER_RECEIPTS).length > 0
  return admin(ask) || ask.may('garden.edit') || teams.length + points.length > 0 || records()
}

export const rules: Rules = {
  // Plans that were handed in or approved are the administrators', and so is taking a lot out of the plan.
  [FERTILISER_PLANS]: {
    holds: PLANS_HELD,
    read,
    write: (ask) =>
      admin(ask) ||
      (!!ask.next &&
        ownLot(ask) &&
        [ask.doc, ask.next].every((record) => !record || stateOf(ask, record) === 'lap') &&
        (!ask.doc || !wasApproved(ask, ask.doc) || tellsWhy(ask, ask.doc.loKey)) &&
        keepsCatalog(ask)),
  },
  [FERTILISER_DIARY]: {
    once: true,
    holds: DIARY_HELD,
    read,
    write: (ask) =>
      (ownLot(ask) || lotWasHis(ask)) &&
      keepsAuthor(ask) &&
      isPossibleWork(ask) &&
      (!ask.doc || admin(ask) || tellsWhy(ask, (ask.next ?? ask.doc).loKey)),
  },
  // A wrong voucher is deleted with a reason and entered again, never changed.
  [FERTILISER_RECEIPTS]: {
    once: true,
    holds: RECEIPTS_HELD,
    read,
    write: (ask) =>
      !(ask.doc && ask.next) &&
      (ownLot(ask) || receives(ask) || wasHis(ask)) &&
      keepsAuthor(ask) &&
      wasThere(ask) &&
      isStillThere(ask) &&
      (!ask.doc || admin(ask) || tellsWhy(ask)),
  },
  [FERTILISER_CONFIG]: { holds: DOSES_HELD, read, write: admin },
  // Approving is the administrators', and a plan that was approved once stays one of which changes need a reason.
  [FERTILISER_APPROVALS]: {
    read,
    write: (ask) =>
      signsStep(ask) &&
      (admin(ask) ||
        (!!ask.next &&
          ask.next.trangThai === OWN_STEPS[(ask.doc?.trangThai as string | undefined) ?? 'lap'] &&
          !!ask.next.daDuyet === !!ask.doc?.daDuyet &&
          ownTeam(ask) &&
          (ask.next.trangThai !== 'lap' || tellsWhy(ask)))) &&
      isOfItsYear(ask),
  },
  // Lines are added in one's own name and never change.
  [FERTILISER_HISTORY]: {
    read,
    write: (ask) =>
      !!staff(ask) &&
      !ask.doc &&
      !!ask.next &&
      hasPart(ask) &&
      signs(ask, ask.next.by, ask.next.byName) &&
      tellsTrue(ask) &&
      // Lines stand by their time: one of a time to come would stay the first.
      (!ask.next.at || isNotAhead(Date.parse(String(ask.next.at)))),
  },
}
