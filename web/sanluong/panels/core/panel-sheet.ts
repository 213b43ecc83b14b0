// A workbook of tapping panels, row by row: which lot, worker and panel each row means, and what is wrong with it.
import type { Lot } from '#records/lots'
import { type Panel, PANEL_FIELDS } from '#records/panels'
import type { Worker } from '#records/workers'
import { LOS, PCS, PHIEN_SET, type WithId } from '#sanluong/page'
import { addDays, isDay, showDay, today } from '#utils/dates'
import { faultOf } from '#utils/documents/declared'
import { belowHeading } from '#utils/papers/excel'
import { readAmount, readNumber } from '#utils/numbers'
import { unaccented } from '#utils/text'
import { lotKeyOf, lotsByKey } from '#sanluong/core/lot-key'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import { unitIdByName, pointIdByName, doiName, toName, workerOf, pointName } from '#sanluong/core/names'
import { dayOrText, genMaPhanCao, panelCodePrefix, panelKey } from './panel-code'

/** Headings, folded, with any blanks or none between the words. A heading goes to the first that fits and is still free. */
const HEADINGS = {
  stt: /stt/,
  loai: /nhom\s*phan\s*cao|^loai|loai\s*\(/,
  ngayhet: /het\s*hieu\s*luc/,
  ngay: /hieu\s*luc/,
  cn: /ma\s*cong\s*nhan|ma\s*cn|ma\s*nhan\s*vien|^macn/,
  tencn: /cong\s*nhan\s*phu\s*trach|ten\s*cong\s*nhan|ten\s*cn|ten\s*nhan\s*vien/,
  phien: /phien/,
  dt: /dien\s*tich/,
  socay: /so\s*cay/,
  ma: /ma\s*phan\s*cao|^phan\s*cao|^macao/,
  doi: /^doi(\s|\(|$)/,
  to: /^to(\s|\(|$)|diem\s*tn|diem\s*tiep\s*nhan/,
  lo: /ma\s*lo|^lo(\s|\(|$)|^malo/,
}
type Heading = keyof typeof HEADINGS

/** Without these a file says nothing about a panel, or would take the tapper of every one. */
const NEEDED: Partial<Record<Heading, string>> = {
  lo: 'Lô',
  ma: 'Phần cạo',
  stt: 'Stt phần cạo',
  phien: 'Phiên cạo',
  cn: 'Mã công nhân',
}

/** The column of each heading. */
export function findColumns(headings: readonly unknown[]) {
  const columns: Partial<Record<Heading, number>> = {}
  headings.forEach((heading, column) => {
    const text = unaccented(heading)
    const fits = ([key, pattern]: [string, RegExp]) => columns[key as Heading] === undefined && pattern.test(text)
    const found = Object.entries(HEADINGS).find(fits)
    if (found) columns[found[0] as Heading] = column
  })
  return columns
}

export interface ImportRow {
  /** Its number in the sheet. */
  idx: number
  /** Panel code as written, and the one that lot, group, session and number make. */
  ma: string
  expected: string
  loCode: string
  doiId: string
  doiNm: string
  /** Reception point of the lot; '' and `NO_POINT` when it has none. */
  toId: string
  toNm: string
  isPhu: boolean
  phien: string
  stt: number | null
  /** Code and name of the tapper as written, and the worker of that code. */
  cn: string
  tencn: string
  wk?: Worker
  /** Hectares and trees; undefined where the file has no such column. */
  dt?: number | null
  socay?: number | null
  /** First day; '' for today. */
  ngay: string
  errs: string[]
  warns: string[]
}

export const NO_POINT = '(chưa rõ điểm tiếp nhận)'

type Cells = Record<Heading, unknown> & { line: number }
const text = (cell: unknown) => String(cell ?? '').trim()

function cellsOf(sheet: readonly (readonly unknown[])[]) {
  const missing = (columns: ReturnType<typeof findColumns>) =>
    Object.entries(NEEDED).flatMap(([key, name]) => (columns[key as Heading] === undefined ? name : []))
  const heads = sheet.slice(0, 40).map(findColumns)
  const [best = {}] = [...heads].sort((one, other) => missing(one).length - missing(other).length)
  if (missing(best).length) throw new Error(`thiếu cột ${missing(best).join(', ')} (xem 📄 Tải mẫu Excel).`)
  const first = belowHeading(sheet, heads.indexOf(best))
  const lines = sheet.slice(first).map((row, at) => {
    const cells = Object.entries(best).map(([key, column]) => [key, row[column] ?? ''])
    return { line: first + at + 1, ...Object.fromEntries(cells) } as Cells
  })
  // A line with sums below the table is none of the panels.
  return lines.filter(({ ma, lo, cn }) => text(ma) || text(lo) || text(cn))
}

/** Files of the ERP bring lines twice, and the former periods of a panel beside the running one. */
function withoutRepeats(lines: Cells[]) {
  const now = today()
  const ended = ({ ngayhet }: Cells) => isDay(dayOrText(ngayhet)) && dayOrText(ngayhet) < now
  const running = new Set(lines.flatMap((line) => (ended(line) ? [] : panelKey(text(line.ma)))))
  const seen = new Set<string>()
  return lines.filter((line) => {
    const same = JSON.stringify({ ...line, line: 0 })
    const repeated = seen.has(same) || (ended(line) && running.has(panelKey(text(line.ma))))
    seen.add(same)
    return !repeated
  })
}

/** Lots by code or by name. The same name is found in every team: there the team, or else the panel's code, decides. */
function lotFinder() {
  const codes = lotsByKey(LOS)
  const names = new Map<string, WithId<Lot>[]>()
  for (const lot of LOS) names.set(lotKeyOf(lot.ten_lo), [...(names.get(lotKeyOf(lot.ten_lo)) ?? []), lot])
  return (written: string, team: string, panel: string) => {
    const key = lotKeyOf(written)
    const named = (key && names.get(key)) || []
    const ofTeam = named.filter(({ idphongban }) => idphongban === team)
    const lot =
      codes.get(key) ??
      named.find((one) => panel.startsWith(panelCodePrefix(one.idvc_danhmuc_lo))) ??
      (ofTeam.length ? ofTeam : named).find((_, at, { length }) => !at && length === 1)
    return { lot, several: named.length > 1 }
  }
}

/** Thousands of rows name the same few teams and points. */
function remembered(find: (name: string, team?: string) => string) {
  const known = new Map<string, string>()
  return (name: string, team?: string) => {
    const key = `${team}|${name}`
    if (!known.has(key)) known.set(key, find(name, team))
    return known.get(key)!
  }
}

/** Reads the first sheet; `ghostDropped` counts the rows that only repeat another one. */
export function readPanelSheet(sheet: readonly (readonly unknown[])[]) {
  const lines = cellsOf(sheet)
  const kept = withoutRepeats(lines)
  const findLot = lotFinder()
  const team = remembered((name) => unitIdByName(name))
  const point = remembered(pointIdByName)
  const running = new Map(PCS.map((panel) => [panelKey(panel.idvc_phancao), panel.idvc_danhmuc_lo ?? '']))
  const codes = new Map<string, number>()
  const mains = new Map<string, string>()
  const now = today()

  const rows = kept.map((cells): ImportRow => {
    const errs: string[] = []
    const warns: string[] = []
    const must = (good: unknown, problem: string) => good || errs.push(problem)
    const should = (good: unknown, problem: string) => good || warns.push(problem)
    const number = (cell: unknown, read: typeof readNumber, name: string, field: keyof Panel) => {
      if (cell === undefined) return undefined
      const value = read(cell)
      must(value !== null || !text(cell), `${name} "${text(cell)}" không phải là số`)
      const fault = faultOf(PANEL_FIELDS, field, value, now)
      if (fault) (fault.unlikely ? warns : errs).push(fault.text)
      return value
    }

    const code = text(cells.ma)
    const written = text(cells.lo)
    const { lot, several } = findLot(written, team(text(cells.doi)), code)
    must(
      lot,
      !written
        ? 'Thiếu lô'
        : several
          ? `Nhiều lô cùng tên "${written}": ghi mã lô thay cho tên`
          : `Lô "${written}" không có trong danh mục lô`,
    )
    const { idphongban: doiId = '', idbophan: toId = '' } = lot ?? {}
    // Panels keep their code, and the lot's in it, when the lot's own is corrected.
    const former = running.get(panelKey(code))
    const loNow = lot?.idvc_danhmuc_lo ?? ''
    const loCode = former && lotKeyNow(former) === lotKeyOf(loNow) ? former : loNow
    const inFile = lot && point(text(cells.to), doiId)
    should(!inFile || inFile === toId, `File ghi ${toName(inFile)}, lô thuộc ${toName(toId) || NO_POINT}`)

    const group = unaccented(cells.loai)
    const isPhu = group.includes('phu')
    must(!group || isPhu || group.includes('chinh'), `Nhóm "${text(cells.loai)}" không phải Phần chính hay Phần phụ`)
    const session = text(cells.phien).toUpperCase()
    must(PHIEN_SET.includes(session), session ? `Phiên "${session}" không có trong danh mục` : 'Thiếu phiên cạo')
    const order = readAmount(cells.stt)
    const counted = Number.isInteger(order) && order! > 0
    must(counted, 'Stt phần cạo phải là số từ 1')
    const expected = lot && counted && session ? genMaPhanCao(loCode, isPhu, session, order!) : ''
    must(code, 'Thiếu mã phần cạo')
    must(!code || !expected || code === expected, `Mã đúng quy tắc là ${expected}`)
    const key = panelKey(code)
    must(!key || !codes.has(key), `Mã này đã có ở dòng ${codes.get(key)} với nội dung khác`)
    if (key && !codes.has(key)) codes.set(key, cells.line)

    const cn = text(cells.cn)
    const tencn = text(cells.tencn)
    const wk = workerOf(cn) ?? workerOf(cn.toUpperCase())
    must(!cn || wk, `Mã công nhân "${cn}" không có trong danh mục`)
    const { la_archived, archiveReason } = wk ?? {}
    must(!la_archived, `Mã công nhân "${cn}" đang ở Thùng rác${archiveReason ? ` (${archiveReason})` : ''}`)
    must(cn || !tencn, `Có tên "${tencn}" nhưng thiếu mã công nhân`)
    should(!wk || !tencn || unaccented(tencn) === unaccented(wk.ten_nhanvien), `Mã ${cn} là của ${wk?.ten_nhanvien}`)

    const day = dayOrText(cells.ngay)
    const dated = isDay(day) && day >= '2000'
    must(!day || dated, `Ngày hiệu lực "${text(cells.ngay)}" không đọc được`)
    should(day, 'Không có ngày hiệu lực: tính từ hôm nay')
    should(!dated || day <= addDays(now, 366), `Ngày hiệu lực ${showDay(day)} còn hơn một năm nữa`)
    const ends = dayOrText(cells.ngayhet)
    must(
      !ends || ends >= now,
      `Đã hết hiệu lực ${showDay(ends)}: bỏ dòng này, phần cạo không có trong file sẽ được ngừng`,
    )
    should(!ends || ends < now, 'Ngày hết hiệu lực không được nhập: kỳ mới để mở')
    const left = wk?.ngay_nghi_viec
    should(!left || left > (dated ? day : now), `${wk?.ten_nhanvien} đã nghỉ việc ${showDay(left)}`)
    if (wk && lot && !isPhu) {
      const place = [wk.idnhanvien, loCode, session].join('|')
      should(!mains.has(place), `${wk.ten_nhanvien} đã có phần chính ${mains.get(place)} trên lô này, cùng phiên`)
      if (!mains.has(place)) mains.set(place, code)
    }
    return {
      idx: cells.line,
      ma: code,
      expected,
      loCode,
      doiId,
      doiNm: doiName(doiId),
      toId,
      toNm: toId ? pointName(toId) : NO_POINT,
      isPhu,
      phien: session,
      stt: counted ? order : null,
      cn: wk?.idnhanvien ?? cn,
      tencn,
      wk,
      dt: number(cells.dt, readNumber, 'Diện tích', 'dien_tich'),
      socay: number(cells.socay, readAmount, 'Số cây', 'so_cay_cao'),
      ngay: day,
      errs,
      warns,
    }
  })
  return { rows, ghostDropped: lines.length - kept.length }
}
