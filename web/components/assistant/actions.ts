// The buttons under an answer: reports and whole lists as Excel or on paper, a purchase package, a QR code.
import { html, nothing, render } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { openWaitingPage, printIn } from '#components/print/print-window'
import {
  type BlockKind,
  blocksOf,
  type FileResult,
  type ListExport,
  type PrintResult,
  type ReportDescriptor,
  SYSTEM_REPORTS,
  type SystemReport,
  type TemplateReading,
  type TemplateReport,
} from '#utils/assistant/protocol'
import { isDay, showDay } from '#utils/dates'
import { toLinkText } from '#utils/page/link-data'
import { modules } from '#utils/modules'
import { notify } from '#utils/notify'
import { saveFile } from '#utils/papers/save-file'
import { settings } from '#utils/settings'
import { callFn } from './calls'
import { chat } from './state'

const XLSX = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'
/**
 * A draft whose link text reaches this length gets no button: 5999 passes, 6000 does not. Only the
 * text from toLinkText is counted, without the page name in front of it.
 */
const MAX_LENGTH = 6000 // characters that an address may hold
const main = 'btn btn-sm btn-outline-primary'
const second = 'btn btn-sm btn-outline-secondary'

/** What the blocks of one kind hold; those that are broken hold nothing. */
export const jsonIn = (text: string, kind: BlockKind): unknown[] =>
  [...text.matchAll(blocksOf(kind))].flatMap(([, content]) => {
    // The try stands inside the loop, so one block with broken JSON costs its own button and
    // leaves those of the other blocks.
    try {
      // The array around the value keeps a block that holds a list as one entry, since flatMap
      // opens a single level: a block with [1,2] gives [[1,2]]. recordsIn opens that second level
      // afterwards.
      return [JSON.parse(content!) as unknown]
    } catch {
      return []
    }
  })
/** Their records, of which nothing is sure. */
const recordsIn = <Content extends object>(text: string, kind: BlockKind) =>
  jsonIn(text, kind)
    .flat()
    .filter((one): one is Partial<Record<keyof Content, unknown>> => !!one && typeof one === 'object')
/**
 * Anything but a string becomes '', which the callers then treat like a missing field: a ten of 7
 * leads to the default label instead of an error in slice.
 */
const words = (value: unknown) => (typeof value === 'string' ? value : '')

const range = (from: string, to = from) => (from === to ? showDay(from) : `${showDay(from)} – ${showDay(to)}`)
/** Says what failed; the button comes back either way. */
const orSay = (run: () => Promise<unknown>, otherwise: string) => () =>
  run().catch((error: unknown) => notify((error as Error).message || otherwise, 'error'))

/** Saves the Excel file that the server made. */
export function taiTep({ base64, tenTep, canhBao }: FileResult) {
  // atob gives one character for each byte, with a code from 0 to 255, so charCodeAt(0) is the
  // byte itself. Text that is not base64 makes atob throw, which orSay turns into a notice.
  const bytes = Uint8Array.from(atob(base64), (byte) => byte.charCodeAt(0))
  saveFile(tenTep || 'bao-cao.xlsx', bytes, XLSX)
  // A warning from the server does not hold the file back: it is saved first, and canhBao then
  // goes in front of the message and changes its kind.
  notify(`${canhBao ? `⚠ ${canhBao} — ` : ''}Đã tải ${tenTep || 'tệp Excel'}.`, canhBao ? 'warning' : 'success')
}

// Reports

type Report = ReportDescriptor | TemplateReport

/**
 * Object.hasOwn keeps out names that each object inherits, such as toString, which a plain lookup
 * in SYSTEM_REPORTS would find. A missing den becomes tu, but a den that is present and no day
 * drops the record. Empty doi and to are left out, not sent as ''.
 */
export const dsBaoCao = (text: string): ReportDescriptor[] =>
  recordsIn<ReportDescriptor>(text, 'report').flatMap(({ mau, tu, den = tu, doi, to }) =>
    Object.hasOwn(SYSTEM_REPORTS, words(mau)) && isDay(tu) && isDay(den)
      ? {
          mau: mau as SystemReport,
          tu,
          den,
          ...(words(doi) && { doi: words(doi) }),
          ...(words(to) && { to: words(to) }),
        }
      : [],
  )

/**
 * This builds the handler and asks for nothing yet; the request goes out when the button is
 * pressed. taiTep runs inside orSay, so a file that cannot be decoded is reported like a failed
 * call.
 */
const downloadReport = (report: Report) =>
  orSay(async () => taiTep(await callFn('hoiAI', { xuatBaoCao: report })), 'Chưa tải được báo cáo — thử lại.')

/** The page is made of workbooks that people share, and stands on our own address: nothing in it may run. */
const NO_SCRIPTS = `<!doctype html><meta http-equiv="Content-Security-Policy" content="script-src 'none'; object-src 'none'">`

/** The window opens within the click: later the browser would refuse it. */
async function printReport(report: Report) {
  const page = openWaitingPage('⏳ Đang dựng trang in báo cáo…')
  // Without a window the server is not asked at all, since there would be no place for the page.
  if (!page)
    return notify('Trình duyệt chặn cửa sổ mới — cho phép cửa sổ bật lên cho trang này rồi bấm lại.', 'warning')
  try {
    // The spread makes a copy, because the Excel button of the same row holds the same report and
    // must not get dang.
    const result = await callFn<PrintResult>('hoiAI', { xuatBaoCao: { ...report, dang: 'html' } })
    // The policy has to come first: a policy in a meta tag binds just what the parser meets after
    // it.
    printIn(page, NO_SCRIPTS + result.html)
    if (result.canhBao) notify(`⚠ ${result.canhBao}`, 'warning')
  } catch (error) {
    // Closes the waiting page, which would otherwise go on saying that the report is being made.
    page.close()
    notify((error as Error).message || 'Chưa dựng được trang in — thử lại.', 'error')
  }
}

const reportRow = (label: string, title: string, report: Report) =>
  html`<div class="hoiai-nutnho">
    ${busyButton(label, downloadReport(report), { look: main, title, busy: '⏳ Đang dựng tệp Excel…' })}
    ${busyButton('🖨 PDF', () => printReport(report), {
      look: second,
      title: 'Mở trang in — chọn "Lưu dưới dạng PDF"',
      busy: '⏳',
    })}
  </div>`

/**
 * The label names team and point just for the kinds that use them; pl3_doi takes a team but no
 * point. For slcn_ngay with a team and two days it reads: name, team, then 01/11/2026 –
 * 03/11/2026.
 */
function systemReport({ mau, tu, den = tu, doi, to }: ReportDescriptor) {
  const named = mau === 'pl3_doi' || mau === 'slcn_ngay' || mau === 'pl2_giaonop'
  const team = named && doi ? ` ${doi}` : ''
  const point = mau !== 'pl3_doi' && named && to ? ` · ${to}` : ''
  // pl2_giaonop is labelled by the month of its last day: 03/11/2026 without its first three
  // characters is 11/2026.
  const when = mau === 'pl2_giaonop' ? `tháng ${showDay(den).slice(3)}` : range(tu, den)
  return `${SYSTEM_REPORTS[mau].ten}${team}${point} · ${when}`
}

function reportButtons(text: string) {
  const reports = dsBaoCao(text)
  const [first] = reports
  // With no valid report the button for other templates is left out too. With several, the dialog
  // opens with the days and team of the first.
  if (!first) return nothing
  const { tu, den = tu, doi = '' } = first
  // For each report the first template that is not he_thong and has the same nhomTheo goes on top.
  // The system report stays below it, so a template adds a choice and takes none away.
  return html`${reports.map((report) => {
      const { nhomTheo } = SYSTEM_REPORTS[report.mau]
      const own = chat.reportTemplates.find((one) => one.phamVi !== 'he_thong' && one.nhomTheo === nhomTheo)
      const days = { tu: report.tu, den: report.den ?? report.tu }
      const whose = own?.phamVi === 'rieng' ? 'riêng' : `của ${own?.tenPhamVi}`
      return html`${
        own
          ? reportRow(
              `📄 Tải Excel theo mẫu ${whose}: ${own.ten} · ${range(days.tu, days.den)}`,
              `Mẫu ${own.tenPhamVi}`,
              { mauId: own.id, ...days, doi: report.doi ?? '' },
            )
          : nothing
      }${reportRow(
        `📄 Tải Excel${own ? ' (mẫu hệ thống)' : ''}: ${systemReport(report)}`,
        'Tải tệp Excel đúng mẫu báo cáo in của Phòng QLCL',
        report,
      )}`
    })}<button type="button" class=${second} @click=${() => moMauBaoCao({ tu, den, doi })}>
      ⚙ Chọn mẫu khác hoặc tải mẫu của phòng / đội lên…
    </button>`
}

// Report templates have a file of their own, which comes with their first use.

export interface TemplateWish {
  tu?: string
  den?: string
  doi?: string
  /** A workbook that the person has attached: it is read at once. */
  tep?: { tenTep: string; base64: string }
}

/** Opens the dialog of report templates. */
export async function moMauBaoCao(wish: TemplateWish = {}) {
  try {
    // Loading the module is expected to fill modules.HoiAIBaoCao, on which the next line relies;
    // later calls find it there and skip the import. mo is not awaited, so the catch sees just
    // what it throws before returning.
    if (!modules.HoiAIBaoCao) await import('./report-templates')
    modules.HoiAIBaoCao!.mo(wish)
  } catch (error) {
    console.warn('[Trợ lý AI]', error)
    notify('Không tải được phần mẫu báo cáo — kiểm tra mạng rồi thử lại.', 'error')
  }
}

const templateButtons = (text: string) =>
  recordsIn<TemplateReading>(text, 'template').map((reading) => {
    const fileName = words(reading.tep)
    if (!fileName) return nothing
    const from = isDay(reading.tu) ? reading.tu : undefined
    // A valid first day without a valid last one stands for that single day. The label can thus
    // call range as soon as from is known.
    const den = isDay(reading.den) ? reading.den : from
    const doi = words(reading.doi)
    const open = async () => {
      // Looked up at the click, not while drawing, so that the button uses what chat holds at that
      // moment. If the content is gone, the dialog still opens with days and team, and the notice
      // asks for the file again.
      const base64 = chat.fileContents[fileName]
      await moMauBaoCao({ tu: from, den, doi, ...(base64 && { tep: { tenTep: fileName, base64 } }) })
      if (!base64)
        notify(
          `Trang đã tải lại nên không còn tệp “${fileName}” — trong hộp vừa mở, bấm “Chọn tệp” ở mục Tải mẫu Excel mới lên để chọn lại.`,
          'warning',
        )
    }
    return button(`📄 Đọc mẫu “${fileName.slice(0, 60)}” và điền số${from ? ` · ${range(from, den)}` : ''}`, open, {
      look: main,
    })
  })

// Whole lists, purchase packages

const listButtons = (text: string) =>
  recordsIn<ListExport>(text, 'list').map(({ ten, congCu, thamSo, bang }) => {
    if (!words(congCu)) return nothing
    // The record comes from the answer's text, so each field gets a sure type before it is sent:
    // Object() turns a missing thamSo into {}, and words() turns a wrong name into ''.
    const list = { ten: words(ten), congCu: words(congCu), thamSo: Object(thamSo) as object, bang: words(bang) }
    return busyButton(
      `📥 Tải danh sách Excel: ${(list.ten || 'danh sách').slice(0, 100)}`,
      orSay(async () => taiTep(await callFn('hoiAI', { xuatDanhSach: list })), 'Chưa tải được danh sách — thử lại.'),
      { look: main, busy: '⏳ Đang lấy đủ danh sách…' },
    )
  })

const purchaseButtons = (text: string) =>
  recordsIn<{ ten_goi: string }>(text, 'purchase').map((draft) => {
    const name = words(draft.ten_goi)
    // The whole draft goes into the link, with its items and other fields, though ten_goi alone is
    // checked here. Without a name, code is '' and no button appears.
    const code = name && toLinkText(draft)
    if (!code || code.length >= MAX_LENGTH) return nothing
    const open = () => window.open(`app-hosomuasam?nhap=${encodeURIComponent(code)}`, '_blank')
    return button(`📝 Tạo gói nháp trong Hồ sơ mua sắm: ${name.slice(0, 80)}`, open, { look: main })
  })

// The QR code of a yield report

const folder = () =>
  /^https?:/.test(location.protocol)
    ? `${location.origin}${location.pathname}`.replace(/[^/]*$/, '')
    : `${settings.releaseSite}/`

/**
 * currentTarget is taken out in the parameter list, before the first await: the browser clears it
 * once the event has been handled.
 */
async function showQr({ currentTarget }: Event, tu: string, den: string) {
  const box = (currentTarget as HTMLElement).parentElement!.querySelector<HTMLElement>('.hoiai-qr')!
  // A second press hides the box and ends here; a third makes the image again.
  if (!box.hidden) return void (box.hidden = true)
  const address = `${folder()}app-sanluong?${new URLSearchParams({ tab: 'baocao', tu, den })}`
  // A failed load becomes undefined, which separates the network message from the one for a code
  // that could not be made.
  const library = await import('qrcode').catch(() => undefined)
  if (!library) return notify('Không tải được — kiểm tra mạng rồi thử lại.', 'error')
  try {
    const image = await library.toDataURL(address, { width: 240, margin: 1 })
    render(
      html`<img src=${image} alt="Mã QR" width="240" height="240" />
        <p>Quét để mở báo cáo trong app Sản lượng. Người quét cần đăng nhập và có quyền xem.</p>`,
      box,
    )
    // Shown after the image is in place, so a failure leaves the box hidden and the next press
    // tries again. Scrolling comes last, as a hidden box has no position to scroll to.
    box.hidden = false
    box.scrollIntoView({ block: 'nearest' })
  } catch (error) {
    console.warn('[Trợ lý AI]', error)
    notify('Không tạo được mã QR — thử lại.', 'error')
  }
}

/**
 * A record with tu alone covers that one day. One whose tu or den is no day gives nothing, while
 * its neighbours keep their buttons.
 */
const qrButtons = (text: string) =>
  recordsIn<{ tu: string; den: string }>(text, 'qr').map(({ tu, den = tu }) =>
    isDay(tu) && isDay(den)
      ? html`<div>
          <button type="button" class=${main} @click=${(event: Event) => showQr(event, tu, den)}>
            🔳 Hiện mã QR báo cáo sản lượng ${range(tu, den)}
          </button>
          <div class="hoiai-qr" hidden></div>
        </div>`
      : nothing,
  )

/** All buttons of an answer, in their order. */
export function actionsOf(text: string): unknown {
  // Blocks stand between fences, so an answer without a fence is done before the five searches
  // below.
  if (!text.includes('```')) return nothing
  return html`<div class="hoiai-viec">
    ${reportButtons(text)}${templateButtons(text)}${listButtons(text)}${purchaseButtons(text)}${qrButtons(text)}
  </div>`
}
