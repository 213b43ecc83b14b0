// The roadmap workbook of land-use planning: a row for each part of a lot that a project takes, or that stays rubber.
import type { PlanningLink, PlanningProject } from '#records/planning'
import { dayOf } from '#utils/dates'
import { isFailed, maybeDay, readTable, type ReadSheet } from '#utils/papers/excel'
import { readNumber, round } from '#utils/numbers'
import { unaccented } from '#utils/text'

/** The part of a lot that stays rubber: no project. */
export const CON_LAI = 'Cao su còn lại'
const KEPT_GROUP = 'Cao su giữ lại'

/** The workbook has no column for the purpose: the project's name begins with it. */
const groups: [RegExp, string][] = [
  [/^cụm\s*cn/, 'Cụm công nghiệp'],
  [/^(kcn|mở rộng\s*kcn)/, 'Khu công nghiệp'],
  [/^điện\s*mt/, 'Điện mặt trời'],
  [/^(nn\s*udcnc|nncnc)/, 'Nông nghiệp công nghệ cao'],
  [/^(khu\s*ptdc|kdc|nhà ở xh)/, 'Khu dân cư'],
  [/^(khu\s*ptđt|khu\s*tmdv|tt\s*tmdv|dv-cc-đt|khu\s*đt-dv|khu\s*dự trữ đt)/, 'Đô thị & thương mại dịch vụ'],
  [/^logi/, 'Logistics'],
  [/^đường/, 'Giao thông'],
  [/^(nghĩa trang|hoa viên|khu xlctr|ctcc|cqp|trường|cây xanh|công viên|tt cssk)/, 'Công trình công cộng'],
]
export function nhomOf(project: string) {
  const name = project.normalize('NFC').trim()
  if (name === CON_LAI) return KEPT_GROUP
  return groups.find(([form]) => form.test(name.toLowerCase()))?.[1] ?? 'Khác'
}

export const projectId = (name: string) =>
  unaccented(name)
    .replace(/[^a-z0-9]+/g, '_')
    .replace(/^_+|_+$/g, '')
    .slice(0, 60) || 'da'
export const linkId = (lot: string, project: string) => `${lot.replace(/[/\s#?[\]*]+/g, '_')}__${project}`

/** The latest year of "2030-2032"; null for none. */
export const handoverYear = (cell: unknown) =>
  Number(
    String(cell ?? '')
      .match(/20\d\d/g)
      ?.at(-1),
  ) || null

/** "12,5", "1 234,5", "12,5 ha"; null for what is no area: "4O" is not 4. */
function areaOf(cell: unknown) {
  const area = readNumber(cell) ?? readNumber(/^([\d\s.,]+)(ha\b|\s|$)/i.exec(textOf(cell))?.[1])
  return area === null || area < 0 ? null : area
}
const textOf = (cell: unknown) => String(cell ?? '').trim()
/** A cell that shows a year may hold a date, which is stored as its number of days. */
const yearIn = (cell: number) => (cell > 3000 ? Number(dayOf(cell).slice(0, 4)) || cell : cell)

export const PLANNING_SHEET = 'Lộ trình'
/** Headings by preference: the areas of the newest survey go before older ones. */
export const PLANNING_HEADINGS = {
  maLo: ['Mã lô'],
  tenLo: ['Tên lô'],
  doi: ['Đội'],
  duAn: ['Dự án', 'Tên dự án'],
  banGiao: ['Năm bàn giao', 'Bàn giao'],
  dienTich: ['DT 2026', 'DT 2024', 'Diện tích'],
  soManh: ['Số mảnh'],
  namTrong: ['Năm trồng'],
  giong: ['Giống'],
  hangDat: ['Hạng đất'],
  xa: ['Xã', 'Xã cũ'],
  huyen: ['Huyện'],
  xaMoi: ['Xã mới'],
} as const

export type ParsedLink = PlanningLink & { _coTrongApp: boolean }
export interface ParsedPlanning {
  duAn: (PlanningProject & { id: string })[]
  links: ParsedLink[]
  stat: { soDuAn: number; soLink: number; soLo: number; soLoKhop: number; dtTong: number; dtConLai: number }
  /** Lots that the catalog lacks, lots that one project cuts into several pieces, and lines that name no lot. */
  issues: { khongCoLo: string[]; gop: string[]; boQua: number[] }
}

const few = (lines: number[]) => `${lines.slice(0, 5).join(', ')}${lines.length > 5 ? '…' : ''}`

export function readPlanning(
  sheets: readonly ReadSheet[],
  keyOf: (code: unknown) => string,
  /** Keys of the lots in the catalog. */
  known: ReadonlySet<string>,
): ParsedPlanning {
  const named = sheets.find(({ name }) => unaccented(name) === unaccented(PLANNING_SHEET))
  const found = [...(named ? [named] : []), ...sheets]
    .map(({ rows }) => readTable(rows, PLANNING_HEADINGS, ['maLo', 'duAn', 'dienTich']))
    .find(Boolean)
  if (!found)
    throw new Error(`Không thấy bảng lộ trình: cần sheet "${PLANNING_SHEET}" có các cột "Mã lô", "Dự án", "DT 2026".`)
  // Totals, headings and notes name no lot; of those that name a project the person hears.
  const isLot = ({ maLo }: { maLo?: unknown }) => /\d/.test(textOf(maLo))
  const rows = found.records.filter(isLot)
  const boQua = found.records.filter((row) => !isLot(row) && textOf(row.duAn)).map(({ line }) => line)
  const failed = rows.filter((row) => Object.values(row).some(isFailed))
  if (failed.length) throw new Error(`Dòng ${few(failed.map(({ line }) => line))}: có công thức lỗi.`)
  const half = rows.filter(({ duAn }) => !textOf(duAn)).map(({ line }) => line)
  if (half.length) throw new Error(`Dòng ${few(half)}: thiếu tên dự án.`)
  if (!rows.length) throw new Error('Bảng lộ trình chưa có dòng nào.')
  const unread = rows.filter(({ dienTich }) => /[\d#]/.test(textOf(dienTich)) && areaOf(dienTich) === null)
  if (unread.length) throw new Error(`Dòng ${few(unread.map(({ line }) => line))}: không đọc được diện tích.`)

  const projects = new Map<string, PlanningProject & { id: string }>()
  const taken = new Set<string>()
  const links = new Map<string, ParsedLink>()
  const cut = new Set<string>()
  for (const row of rows) {
    const maLo = textOf(row.maLo)
    const kept = unaccented(row.duAn) === unaccented(CON_LAI)
    const period = kept ? CON_LAI : textOf(row.duAn)
    // "01/2030" has become a day.
    const given = maybeDay(row.banGiao) ? dayOf(row.banGiao as number).slice(0, 4) : textOf(row.banGiao)
    const namBanGiao = handoverYear(given)
    let project = projects.get(unaccented(period))
    if (!project) {
      const base = projectId(period)
      let id = base
      for (let count = 2; taken.has(id); count++) id = `${base}_${count}` // long names may begin alike
      taken.add(id)
      project = { id, ten: period, nhom: nhomOf(period), namBanGiao }
      projects.set(unaccented(period), project)
    } else if (namBanGiao && (!project.namBanGiao || namBanGiao < project.namBanGiao)) project.namBanGiao = namBanGiao
    const lotKey = keyOf(maLo)
    const place = `${lotKey}|${project.id}`
    const area = areaOf(row.dienTich) ?? 0
    const soManh = Math.max(readNumber(row.soManh) ?? 1, 1) // a row of the filled-in form holds all pieces of the lot
    const link = links.get(place)
    if (link) {
      link.dienTich = round(link.dienTich + area, 4)
      link.soManh = (link.soManh ?? 1) + soManh
      if (namBanGiao && namBanGiao > (link.namBanGiao ?? 0)) Object.assign(link, { namBanGiao, namBanGiaoRaw: given })
      cut.add(link.maLo)
      continue
    }
    links.set(place, {
      maLo,
      loKey: lotKey,
      tenLo: textOf(row.tenLo),
      doi: textOf(row.doi).toUpperCase() || /^[A-Z]{2}/.exec(lotKey)?.[0] || '',
      duAn: project.ten,
      duAnId: project.id,
      nhom: project.nhom,
      namBanGiao,
      namBanGiaoRaw: given,
      dienTich: round(area, 4),
      soManh,
      laConLai: kept,
      namTrong: typeof row.namTrong === 'number' ? yearIn(row.namTrong) : textOf(row.namTrong),
      giong: textOf(row.giong),
      hangDat: textOf(row.hangDat),
      xa: textOf(row.xa),
      huyen: textOf(row.huyen),
      xaMoi: textOf(row.xaMoi),
      _coTrongApp: known.has(lotKey),
    })
  }

  const all = [...links.values()]
  const lots = new Map(all.map((link) => [link.loKey!, link]))
  const total = (some: ParsedLink[]) =>
    round(
      some.reduce((sum, { dienTich }) => sum + dienTich, 0),
      4,
    )
  // What stays rubber is no project.
  const taking = [...projects.values()].filter(({ ten }) => ten !== CON_LAI)
  return {
    duAn: taking,
    links: all,
    stat: {
      soDuAn: taking.length,
      soLink: all.length,
      soLo: lots.size,
      soLoKhop: [...lots.values()].filter(({ _coTrongApp }) => _coTrongApp).length,
      dtTong: total(all),
      dtConLai: total(all.filter(({ laConLai }) => laConLai)),
    },
    issues: {
      khongCoLo: [...lots.values()].filter(({ _coTrongApp }) => !_coTrongApp).map(({ maLo }) => maLo),
      gop: [...cut],
      boQua,
    },
  }
}

/** The parts that go, by handover year; those without a year last. */
export function leavingByYear(links: readonly PlanningLink[]) {
  const years = new Map<number, { nam: number; soLo: number; dt: number; duAn: Set<string> }>()
  for (const { laConLai, namBanGiao, dienTich, duAn = '' } of links) {
    if (laConLai) continue
    const inYear = namBanGiao || 0
    const year = years.get(inYear) ?? { nam: inYear, soLo: 0, dt: 0, duAn: new Set() }
    years.set(inYear, year)
    year.soLo++
    year.dt += dienTich
    year.duAn.add(duAn)
  }
  return [...years.values()]
    .sort((a, b) => (a.nam || Infinity) - (b.nam || Infinity))
    .map(({ nam, soLo, dt, duAn }) => ({ nam, soLo, dt: round(dt, 2), soDA: duAn.size }))
}

/** Rows of the workbook: what `readPlanning` takes. */
export const sheetRows = (links: readonly PlanningLink[]) => [
  [
    'Mã lô',
    'Tên lô',
    'Đội',
    'Dự án',
    'Năm bàn giao',
    'DT 2026',
    'Số mảnh',
    'Năm trồng',
    'Giống',
    'Hạng đất',
    'Xã',
    'Huyện',
    'Xã mới',
  ],
  ...links.map((link) => [
    link.maLo,
    link.tenLo,
    link.doi,
    link.duAn,
    link.namBanGiaoRaw,
    link.dienTich,
    link.soManh,
    link.namTrong,
    link.giong,
    link.hangDat,
    link.xa,
    link.huyen,
    link.xaMoi,
  ]),
]
