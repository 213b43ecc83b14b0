// The programme on paper: the company's plan for the tapped gardens and each team's report of areas and methods, as whole
// pages that are looked at, printed, or opened by a word processor.
import { html } from 'lit-html'
import { openDialog, showAlert } from '#components/dialog'
import type { LotPlan, YearConfig } from '#records/fertiliser'
import { escapeHtml } from '#utils/html'
import { me } from '#utils/me'
import { round, showNumber } from '#utils/numbers'
import { saveFile } from '#utils/papers/save-file'
import { compareText } from '#utils/text'
import { settings } from '#utils/settings'
import {
  amountsByKind,
  fertiliserPrices,
  chinhThuc,
  chiPhi,
  classInCatalog,
  dtBon,
  isFertilised,
  addAmounts,
  hasAmount,
  tappedStructure,
  scaleAmounts,
} from './calculations'
import { BAG_KG, TEN } from './constants'
import { catalogLots, teamCodeOf, loadYear, SanluongBonPhan, screenState, teamName, programme } from './programme'

// ---- the company's plan

export interface CompanyRow {
  doi: string
  cocau: string
  dt: number
  /**
   * Kilograms for the whole area of the row, not a rate per hectare, indexed by kind in the order
   * of TEN.
   */
  kg: number[]
  ghiChu: string
}

/**
 * Undefined when the year has no configuration or no dose for this structure. The first match
 * wins, so a second KD row for the same structure has no effect here.
 */
const doseOf = (config: YearConfig | null, cocau: string) =>
  config?.dinhLuong?.find((row) => row.vc === 'KD' && row.cocau === cocau)

/**
 * Adds up the areas per team and structure first and turns them into kilograms afterwards, so bags
 * are rounded once per printed row and not once per lot. A group whose structure has no dose still
 * stands in the result with its area.
 */
export function khCongTy(config: YearConfig | null, plans: readonly LotPlan[]): CompanyRow[] {
  const areas = new Map<string, number>()
  for (const plan of plans) {
    // The filter, the key and the dose must all use this one answer; plan.cocau read directly
    // could put a lot in a different row.
    const cocau = tappedStructure(plan)
    if (plan.vc !== 'KD' || !isFertilised({ cocau })) continue
    // The same key looks up tronKH and ghiChuKH in the configuration and is split again below, so
    // its form cannot change here alone, and neither part may contain a bar.
    const key = `${plan.doi}|${cocau}`
    // An area that is missing or not a number adds 0 instead of turning the whole sum into NaN;
    // its group is entered all the same.
    areas.set(key, (areas.get(key) ?? 0) + (Number(plan.dt) || 0))
  }
  return [...areas]
    .sort(([a], [b]) => (a < b ? -1 : a > b ? 1 : 0))
    .map(([key, area]) => {
      const [doi = '', cocau = ''] = key.split('|')
      const row = doseOf(config, cocau)
      const dose = addAmounts(amountsByKind(row?.l1), amountsByKind(row?.l2))
      // Whole bags, nearest: 2.34 ha at 300 kg/ha is 702 kg or 14.04 bags of 50, hence 700 kg. The
      // inner rounding to six decimals removes floating point noise, which could otherwise push an
      // exact half bag down.
      const bags = scaleAmounts(dose, area).map((kg) => Math.round(round(kg / BAG_KG, 6)) * BAG_KG)
      // The correction in tronKH is added after the rounding and in kilograms, so a corrected row
      // need not be a whole number of bags.
      const kg = addAmounts(bags, amountsByKind(config?.tronKH?.[key]))
      return { doi, cocau, dt: round(area, 4), kg, ghiChu: config?.ghiChuKH?.[key] ?? '' }
    })
}

// ---- how the documents look

const VB_CSS = `
  body { font: 13pt/1.35 'Times New Roman', serif; margin: 0; color: #000 }
  @media screen { body { margin: 2cm 1.5cm 1.5cm 2.5cm } }
  table { border-collapse: collapse; width: 100% }
  table.bang th, table.bang td { border: 1px solid #000; padding: 2pt 4pt; font-size: 11.5pt }
  .tong td { font-weight: bold } .giua { text-align: center } .phai { text-align: right } .dam { font-weight: bold }
  h1 { font-size: 14pt; text-align: center; margin: 12pt 0 0 } h2 { font-size: 13pt; text-align: center; margin: 0 0 12pt }
  .ky td { width: 50%; vertical-align: top; text-align: center } p { margin: 3pt 0 }
  tr, .ky { break-inside: avoid } .ky { break-before: avoid }
  @media screen and (max-width: 600px) { body { margin: 0.3cm } table.bang th, table.bang td { font-size: 9pt; padding: 1pt } }
  @page { size: A4; margin: 2cm 1.5cm 1.5cm 2.5cm }`
const text = escapeHtml
/**
 * Blanks to be filled in by hand; ordinary spaces would collapse to one in HTML.
 */
const gap = (count: number) => '&nbsp;'.repeat(count)
/**
 * The style travels inside the page because the same string is shown in a frame and saved as a
 * file. Only the title is escaped here; the body must arrive as finished markup.
 */
const pageOf = (title: string, body: string) =>
  `<!doctype html><html lang="vi"><head><meta charset="utf-8"><title>${text(title)}</title><style>${VB_CSS}</style></head><body>${body}</body></html>`
/**
 * The place is inserted as markup, since callers build it with gap() and escaping would print the
 * entities as text.
 */
const _vbDau = (above: string, company: string, place: string) =>
  `<table><tr><td class="giua"><div>${text(above)}</div><div class="dam">${text(company)}</div></td><td class="giua"><i>${place}</i></td></tr></table>`
/**
 * Escapes nothing: callers pass the value through text() first. Extra attributes need their own
 * leading space, as in ' colspan="2"'.
 */
const cell = (value: string, look = '', more = '') => `<td class="${look}"${more}>${value}</td>`
const kilos = (kg: number) => showNumber(kg, 0)
const hectares = (area: number) => showNumber(area, 2)

/**
 * An empty list counts like a missing one and gets the default wording. In ky the first two
 * entries are lines of the signer's title and the third is the name under the signature.
 */
function _vbCfg(config: YearConfig | null) {
  const { canCu, noiNhan, ky } = config?.vanBan ?? {}
  return {
    canCu: canCu?.length
      ? canCu
      : ['Căn cứ quy trình kỹ thuật cây cao su;', 'Căn cứ tình hình sinh trưởng của vườn cây;'],
    noiNhan: noiNhan?.length ? noiNhan : ['Các đội sản xuất;', 'Lưu: VT, KTNN.'],
    ky: ky?.length ? ky : ['TỔNG GIÁM ĐỐC', '', ''],
  }
}

function _vbKH(): string {
  const { cfg, nam, plans } = programme
  const rows = khCongTy(cfg, plans)
  const { canCu, noiNhan, ky } = _vbCfg(cfg)
  const prices = fertiliserPrices(cfg)
  // Adds the rows as khCongTy rounded them, so the totals agree with the kilograms printed above
  // them. An empty list gives zeros.
  const sumOf = (list: readonly CompanyRow[]) => ({
    dt: list.reduce((sum, row) => sum + row.dt, 0),
    kg: list.reduce((sum, row) => addAmounts(sum, row.kg), [0, 0, 0, 0]),
  })
  // The label spans the team and structure columns and the last cell stays empty for the notes,
  // which keeps the row as wide as heads.
  const totalRow = (label: string, list: readonly CompanyRow[]) => {
    const { dt, kg } = sumOf(list)
    return `<tr class="tong">${cell(text(label), 'giua', ' colspan="2"')}${cell(hectares(dt), 'phai')}${kg.map((one) => cell(kilos(one), 'phai')).join('')}<td></td></tr>`
  }
  // A Set keeps the order of insertion, so teams appear in the order in which khCongTy sorted
  // them.
  const body = [...new Set(rows.map(({ doi }) => doi))]
    .map((team) => {
      const own = rows.filter(({ doi }) => doi === team)
      const lines = own.map(
        ({ doi, cocau, dt, kg, ghiChu }) =>
          `<tr>${cell(text(doi), 'giua')}${cell(text(cocau))}${cell(hectares(dt), 'phai')}${kg.map((one) => cell(kilos(one), 'phai')).join('')}${cell(text(ghiChu))}</tr>`,
      )
      return lines.join('') + totalRow(`Cộng ${team}`, own)
    })
    .join('')
  // Kinds with a zero dose are left out: [100, 0, 0, 300] names only the first and the fourth
  // kind.
  const doseText = (list: readonly number[]) =>
    TEN.flatMap((name, kind) => (list[kind] ? [`${showNumber(list[kind])} ${name}`] : [])).join(' + ')
  // Doses are explained only for structures that occur in the table. Each note is joined into the
  // page as markup, so whatever comes from data is escaped while the note is built.
  const notes = (cfg?.dinhLuong ?? [])
    .filter((row) => row.vc === 'KD' && rows.some(({ cocau }) => cocau === row.cocau))
    .map(({ cocau = '', l1, l2 }) => {
      const [first, second] = [amountsByKind(l1), amountsByKind(l2)].map((list) =>
        hasAmount(list) ? doseText(list) : '',
      )
      // The applications are numbered only when both have an amount; a single one is printed
      // without a label.
      const doses = first && second ? `lần 1: ${first}; lần 2: ${second}` : first || second
      return `- Định lượng ${text(cocau)} (kg/ha): ${text(doses)}.`
    })
  // Whoever signs the sum must know what it lacks.
  const tapped = new Set(
    [...catalogLots().values()].flatMap((lot) => (classInCatalog(lot) === 'KD' ? teamCodeOf(lot.idphongban) : [])),
  )
  // Compares the catalogue with the table, so a team is also named when it has plans but khCongTy
  // dropped every one of them. Lots that lead to no team code are skipped.
  const lacking = [...tapped].filter((team) => team && !rows.some(({ doi }) => doi === team)).sort()
  if (lacking.length)
    notes.push(`- Chưa có kế hoạch, chưa tính vào tổng: ${lacking.map((team) => text(teamName(team))).join(', ')}.`)
  const cost = chiPhi(sumOf(rows).kg, prices)
  notes.push(
    `- Ước tính chi phí phân bón: <b>${kilos(cost)}</b> đồng.`,
    `- Đơn giá các loại phân dùng ước tính chi phí: ${TEN.map((name, kind) => `${text(name)} ${kilos(prices[kind]!)} đ/kg`).join('; ')}.`,
  )
  const heads = ['Đội', 'Cơ cấu định lượng', 'Diện tích kiểm kê (ha)', ...TEN.map((name) => `${name} (kg)`), 'Ghi chú']
  // A blank second title line is dropped so that it leaves no empty line above the signature.
  const titles = ky.slice(0, 2).filter((line) => line.trim())
  return pageOf(
    `Kế hoạch phân bón ${nam}`,
    `${_vbDau(settings.groupName.toUpperCase(), settings.companyName.toUpperCase(), `${settings.shortName || gap(12)}, ngày${gap(4)}tháng${gap(4)}năm ${nam}`)}
    <p>Số:${gap(8)}/KH-CSDV</p>
    <h1>KẾ HOẠCH</h1><h2>Về việc phân bón cho vườn cây Kinh doanh, năm ${nam}</h2>
    ${canCu.map((line) => `<p style="text-indent:1.2cm">${text(line)}</p>`).join('')}
    <p style="text-indent:1.2cm">${text(settings.companyName)} xây dựng Kế hoạch phân bón cho vườn cây Kinh doanh năm ${nam} như sau:</p>
    <table class="bang"><thead><tr>${heads.map((head) => `<th>${text(head)}</th>`).join('')}</tr></thead><tbody>${body}${totalRow('TỔNG CỘNG', rows)}</tbody></table>
    <p><b>Ghi chú:</b></p>${notes.map((line) => `<p style="margin-left:0.6cm">${line}</p>`).join('')}
    <table class="ky"><tr><td style="text-align:left;font-size:11.5pt"><b><i>Nơi nhận:</i></b><br>${noiNhan.map((line) => `- ${text(line)}`).join('<br>')}</td>
    <td><b>${titles.map(text).join('<br>')}</b>${'<br>'.repeat(5)}<b>${text(ky[2] ?? '')}</b></td></tr></table>`,
  )
}

// ---- a team's report

function _vbBC(team: string): string {
  // Works on the plans already in programme and merges lots with the same garden, method and
  // structure into one line.
  const { cfg, nam, plans, states } = programme
  // The heading and the text put "Đội sản xuất" in front themselves, so "Đội sản xuất 5" is cut
  // down to "5".
  const name = teamName(team).replace(/^đội(\s+sản\s+xuất)?\s+/i, '')
  const groups = new Map<string, { garden: string; method: string; structure: string; area: number }>()
  for (const plan of plans) {
    const area = dtBon(plan)
    if (plan.doi !== team || !area) continue
    // Tapped gardens form one group whatever their planting year; the others are kept apart by
    // year, and everything that is neither KD nor TM-TC is printed as KTCB.
    const garden = plan.vc === 'KD' ? 'Kinh doanh' : `${plan.vc === 'TM-TC' ? 'TM-TC' : 'KTCB'} ${plan.namTrong ?? ''}`
    const { ofYear } = chinhThuc(cfg, plan)
    // Judged by the year's amounts after adjustments, not by the planned structure. Index 3 is the
    // organic kind: [1500, 0, 0, 3000] gives both, [0, 0, 0, 3000] gives HCVS alone, and all zeros
    // falls to "Vô cơ".
    const structure = ofYear[3]! > 0 ? (hasAmount(ofYear, [0, 1, 2]) ? 'Vô cơ + HCVS' : 'HCVS') : 'Vô cơ'
    const method = plan.pp || '—'
    const key = [garden, method, structure].join('|')
    const group = groups.get(key) ?? { garden, method, structure, area: 0 }
    groups.set(key, group)
    group.area += area
  }
  // The planting year is the last word of the garden's label. Without a year the label ends in a
  // space, so this gives an empty string, which sorts first.
  const planted = (garden: string) => garden.split(' ').at(-1) ?? ''
  // Tapped gardens lead, then the planting year decides before the garden kind, so TM-TC and KTCB
  // of the same year are ordered by method and structure.
  const rows = [...groups.values()].sort(
    (a, b) =>
      Number(b.garden === 'Kinh doanh') - Number(a.garden === 'Kinh doanh') ||
      (planted(a.garden) < planted(b.garden) ? -1 : planted(a.garden) > planted(b.garden) ? 1 : 0) ||
      compareText(a.method, b.method) ||
      compareText(a.structure, b.structure),
  )
  const { deXuat = '', lyDoDx = '' } = states[team] ?? {}
  const heads = ['STT', 'Vườn cây', 'Phương pháp bón', 'Cơ cấu định lượng', 'Diện tích (ha)', 'Ghi chú']
  const total = rows.reduce((sum, { area }) => sum + area, 0)
  // "Cổ phần" is shortened before the capitals are made because replace is case-sensitive.
  return pageOf(
    `Báo cáo PP bón ${team}`,
    `${_vbDau(settings.companyName.replace('Cổ phần', 'CP').toUpperCase(), `ĐỘI SẢN XUẤT ${name.toUpperCase()}`, `${'.'.repeat(11)},${gap(1)}ngày${gap(4)}tháng${gap(4)}năm ${nam}`)}
    <h1>BÁO CÁO</h1><h2>Diện tích và phương pháp bón phân vườn cây năm ${nam}</h2>
    <p style="text-indent:1.2cm">Căn cứ Kế hoạch phân bón vườn cây năm ${nam} của Công ty;</p>
    <p style="text-indent:1.2cm">Đội sản xuất ${text(name)} báo cáo diện tích và phương pháp bón phân vườn cây năm ${nam} như sau:</p>
    <table class="bang"><thead><tr>${heads.map((head) => `<th>${head}</th>`).join('')}</tr></thead><tbody>${rows
      .map(
        ({ garden, method, structure, area }, at) =>
          `<tr>${cell(String(at + 1), 'giua')}${cell(text(garden))}${cell(text(method))}${cell(structure)}${cell(hectares(area), 'phai')}<td></td></tr>`,
      )
      .join(
        '',
      )}<tr class="tong">${cell('Cộng', 'giua', ' colspan="4"')}${cell(hectares(total), 'phai')}<td></td></tr></tbody></table>
    <p><b>Đề xuất:</b> ${text(deXuat)}</p><p><b>Lý do:</b> ${text(lyDoDx)}</p>
    <table class="ky"><tr><td style="text-align:left;font-size:11.5pt"><b><i>Nơi nhận:</i></b><br>- Phòng Kỹ thuật nông nghiệp;<br>- Lưu: Đội.</td>
    <td><b>ĐỘI TRƯỞNG</b>${'<br>'.repeat(5)}</td></tr></table>`,
  )
}

// ---- looked at, printed, saved

let current: { title: string; markup: string } | undefined

/**
 * Prints the framed document and not the page around it. Without the frame nothing happens.
 */
function _inVb() {
  const frame = document.querySelector<HTMLIFrameElement>('#bpVanBan')
  frame?.contentWindow?.focus()
  frame?.contentWindow?.print()
}

/**
 * Saves the same HTML under a .doc name; the byte order mark lets the reader recognise UTF-8. A
 * dash in the title is removed and the spaces around it become one underscore, so "2026 — đội VA"
 * ends as "2026_đội_VA".
 */
function _wordVb() {
  if (!current) return
  const name = current.title.replace(/[^\wÀ-ỹ\- ]/g, '').replace(/\s+/g, '_')
  saveFile(`${name}.doc`, `\uFEFF${current.markup}`, 'application/msword')
}

/**
 * Remembers the document before the dialog opens, because the Word button takes no arguments and
 * reads current.
 */
function _xemVanBan(title: string, markup: string) {
  current = { title, markup }
  openDialog({
    title: `📄 ${title}`,
    size: 'xl',
    guard: false,
    // allow-same-origin lets _inVb reach the frame's window and allow-modals permits its print
    // dialog. Scripts stay disabled because allow-scripts is absent.
    body: () =>
      html`<iframe
        id="bpVanBan"
        title=${title}
        sandbox="allow-same-origin allow-modals"
        srcdoc=${markup}
        style="width:100%;height:75vh;border:1px solid var(--k-line);background:#fff"
      ></iframe>`,
    buttons: () =>
      html`<button type="button" class="btn btn-outline-secondary" @click=${_wordVb}>⬇ Tải Word</button>
        <button type="button" class="btn btn-primary" @click=${_inVb}>🖨 In / lưu PDF</button>`,
  })
}

export async function vanBan(kind: string) {
  // Paper leaves the house: it says what is stored now, not what this page read in the morning.
  await loadYear(programme.nam, true)
  // Read only after the await, since loading fills programme anew.
  const { nam, plans, problem } = programme
  // A partial load would still give a page with plausible but too small totals, so nothing is
  // drawn up.
  if (problem) return showAlert(`⛔ Không tải đủ dữ liệu (${problem}) nên chưa lập được văn bản. Bấm ↻ để tải lại.`)
  if (!plans.length) return showAlert(`Chưa có kế hoạch năm ${nam}.`)
  // Without the right to manage gardens this ends silently. Any other kind means the report of the
  // team chosen on the screen.
  if (kind === 'kh') {
    if (me.may('garden.manage')) _xemVanBan(`Kế hoạch phân bón vườn cây Kinh doanh năm ${nam}`, _vbKH())
    return
  }
  if (!screenState.doi) return showAlert('Chọn một đội ở ô "Mọi đội" trước khi in báo cáo phương pháp bón.')
  _xemVanBan(`Báo cáo DT và PP bón phân ${nam} — đội ${screenState.doi}`, _vbBC(screenState.doi))
}

Object.assign(SanluongBonPhan, { vanBan, _inVb, _wordVb })
Object.assign(SanluongBonPhan._calc, { khCongTy, vbKH: _vbKH, vbBC: _vbBC })
