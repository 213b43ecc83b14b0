// The screen that imports a garden inventory: what will be written, into which period, and how.
import { html, nothing } from 'lit-html'
import { dateField } from '#components/fields/date-field'
import { ask, type Dialog, openDialog, showAlert } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { withProgress } from '#components/page/progress'
import { redraw } from '#components/screens'
import { loadLo, readNow } from '#sanluong/catalogs'
import { SanluongCondition } from '#sanluong/conditions/conditions'
import { changed } from '#utils/news'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { doiName, toName } from '#sanluong/core/names'
import { movePanelsWithLots } from '#sanluong/panels/panel-life-cycle'
import { guardEdit } from '#sanluong/rights'
import type { InventoryRow } from './core/lot-inventory'
import { type Inventory, SanluongLoImport } from './lot-import'
import { showDay, today } from '#utils/dates'
import { knowsCatalogs } from './lot-audits'
import { reloadLots } from './lot-store'

const choice = { force: false, replace: false, busy: '', name: '' }

/** Replacing needs a period. */
const replaces = ({ asOf }: Inventory) => choice.replace && !!asOf
const lotsToWrite = ({ rows, stat }: Inventory) => (choice.force ? rows.length : stat.moi + stat.doi)

export async function openLoImport(file: File) {
  if (!guardEdit()) return
  await readNow(loadLo)
  if (!(await knowsCatalogs())) return
  try {
    await withProgress('Đang đọc file kiểm kê…', () => SanluongLoImport.parse(file))
  } catch (error) {
    return showAlert(`Không đọc được file:\n\n${reasonOf(error)}`)
  }
  Object.assign(choice, { force: false, replace: false, busy: 'Đang ghi…', name: file.name })
  openDialog({
    id: 'loImpOv',
    title: '📥 Cập nhật danh mục lô từ file kiểm kê',
    size: 'lg',
    guard: false,
    body,
    save: {
      id: 'loImpBtn',
      label: '💾 Ghi vào danh mục',
      get busy() {
        return choice.busy
      },
      disabled() {
        const parsed = SanluongLoImport.parsed()
        return !parsed || (!lotsToWrite(parsed) && !parsed.asOf)
      },
      run: commitLoImport,
    },
  })
  scan()
}

const scan = () => void SanluongLoImport.scanPeriod().then(redraw)

function body() {
  const parsed = SanluongLoImport.parsed()
  if (!parsed) return nothing
  const { rows, stat, asOf } = parsed
  return html`<p>
      <b>${choice.name}</b>: ${rows.length} lô · ${stat.moi} lô mới · ${stat.doi} lô thay đổi ·
      ${rows.length - stat.moi - stat.doi} lô không đổi
    </p>
    ${warnings(parsed)}
    <div class="row g-3">
      <div class="col-12 col-md-4">
        <label class="form-label" for="loImpAsOf">Ngày chốt kiểm kê</label>
        ${dateField({
          id: 'loImpAsOf',
          value: asOf,
          past: true,
          change(day) {
            SanluongLoImport.setAsOf(day)
            redraw()
            scan()
          },
        })}
      </div>
      <div class="col-12 col-md-8 align-self-end" id="loImpAsOfNote">${asOfNote(parsed)}</div>
      <div class="col-12">
        ${box('loImpForce', 'force', 'Ghi cả những lô không thay đổi')}
        ${box('loImpReplace', 'replace', 'Thay thế nguyên kỳ kiểm kê này', !asOf)}
      </div>
    </div>
    ${olderNote(parsed)}
    <div id="loImpReplaceNote">${replaceNote(parsed)}</div>
    <p class="mt-3 mb-0" id="loImpHint" role="status">${hint(parsed)}</p>`
}

const box = (id: string, key: 'force' | 'replace', label: string, disabled = false) =>
  html`<label class="form-check">
    <input
      class="form-check-input"
      type="checkbox"
      id=${id}
      ?disabled=${disabled}
      .checked=${choice[key] && !disabled}
      @change=${({ target }: Event) => {
        choice[key] = (target as HTMLInputElement).checked
        redraw()
      }}
    />
    <span class="form-check-label">${label}</span>
  </label>`

const some = (list: readonly string[], most = 6) => list.slice(0, most).join(' · ') + (list.length > most ? ' …' : '')

/** Lots of the catalog that the file gives another team or reception point, and where they go. */
const moved = ({ rows }: Inventory) =>
  rows.filter(({ lotId, changes }) => lotId && (changes.idphongban ?? changes.idbophan) !== undefined)
const place = ({ ma, changes }: InventoryRow) => {
  const places = [doiName(changes.idphongban), toName(changes.idbophan)].filter(Boolean).join(', ')
  return `${ma} → ${places}${changes.idbophan === '' ? ', chưa có điểm tiếp nhận' : ''}`
}

function warnings(parsed: Inventory) {
  const { la, loi, ngo, boQua, lechCay } = parsed
  const gone = moved(parsed)
  const all = [
    gone.length && `${gone.length} lô chuyển sang đội hoặc điểm tiếp nhận khác: ${some(gone.map(place))}`,
    la.length && `Cột không được nhập: ${some(la, 20)}`,
    loi.length && `${loi.length} ô không đọc được, bỏ qua: ${some(loi)}`,
    ngo.length && `${ngo.length} số khác thường, xem lại trước khi ghi: ${some(ngo)}`,
    lechCay.length && `${lechCay.length} lô có tổng 4 nhóm cây khác cây kiểm kê: ${some(lechCay)}`,
    boQua && `${boQua} dòng không có mã lô, bỏ qua.`,
  ].filter(Boolean)
  return all.length
    ? html`<ul class="alert alert-warning ps-4">
        ${all.map((text) => html`<li>${text}</li>`)}
      </ul>`
    : nothing
}

function asOfNote({ asOf, asOfSua, asOfFile }: Inventory) {
  if (!asOf && asOfFile > today())
    return html`<b class="text-danger"
      >Tiêu đề file ghi ${showDay(asOfFile)}, còn lâu mới tới: chọn đúng ngày chốt, nếu không sẽ không ghi bản kiểm kê
      nào.</b
    >`
  if (!asOf) return html`<b class="text-danger">Chưa có ngày chốt → sẽ KHÔNG ghi bản kiểm kê nào.</b>`
  const [day, inFile] = [showDay(asOf), showDay(asOfFile) || '—']
  if (asOfSua)
    return html`<b class="text-warning-emphasis">Đã sửa khác tiêu đề file</b> (file ghi ${inFile}) — sẽ ghi vào kỳ
      ${day}, kỳ ${inFile} giữ nguyên.`
  return html`Lấy từ tiêu đề cột diện tích. Biểu chép lại từ kỳ trước mà quên sửa tiêu đề thì <b>sửa ngày ở đây</b> để
    khỏi đè lên kỳ cũ.`
}

/** The newest counts of lots that have been counted since: they go back to what the file says. */
const countedSince = ({ rows, kyDaCo }: Inventory) =>
  rows
    .filter(({ lotId, changes }) => lotId && (choice.force || Object.keys(changes).length))
    .flatMap(({ ma }) => kyDaCo?.sau.get(lotKeyOf(ma)) ?? [])

function olderNote(parsed: Inventory) {
  const days = countedSince(parsed)
  if (!days.length) return nothing
  return html`<p class="alert alert-danger mt-3 mb-0">
    Đã có kỳ kiểm kê mới hơn, ngày ${showDay(days.sort().at(-1))}: ${days.length} lô trong danh mục sẽ trở lại số liệu
    cũ của file này.
  </p>`
}

function replaceNote(parsed: Inventory) {
  if (!replaces(parsed)) return nothing
  const { asOf, rows, kyDaCo } = parsed
  const left = kyDaCo?.thua.length
  const held = kyDaCo
    ? `Kỳ này đang có ${kyDaCo.tong} bản. Sẽ ghi lại ${rows.length} bản${
        left ? ` và XOÁ ${left} bản của lô không có trong file.` : ', không bản nào bị xoá.'
      }`
    : html`<i>đang đọc kỳ này…</i>`
  return html`<div class="alert alert-danger mt-3 mb-0">
    🗑 Thay thế nguyên kỳ ${showDay(asOf)} — bản kiểm kê cũ của kỳ này bị ghi đè hoàn toàn, mọi trường không có trong
    file sẽ biến mất (kể cả số cây đã đếm tay hoặc bị nhập nhầm từ đợt khác).<br />${held}
  </div>`
}

export function hint(parsed: Inventory) {
  const { asOf, rows, kyDaCo } = parsed
  const left = kyDaCo?.thua.length
  return [
    `Sẽ ghi ${lotsToWrite(parsed)} lô danh mục`,
    asOf && ` + ${rows.length} bản kiểm kê kỳ ${showDay(asOf)}`,
    choice.force && ' (ép ghi cả lô không đổi)',
    replaces(parsed) ? ` · THAY THẾ nguyên kỳ${left ? `, xoá ${left} bản thừa` : ''}` : '. Không xóa lô nào.',
  ]
    .filter(Boolean)
    .join('')
}

const lines = (...all: (string | false)[]) => all.filter((line) => line !== false).join('\n')

async function commitLoImport(dialog: Dialog) {
  if (!guardEdit() || !SanluongLoImport.parsed()) return false
  const isScanned = !!SanluongLoImport.parsed()!.kyDaCo
  // Teams go on counting and correcting their lots while the file is looked at.
  await readNow(loadLo)
  if (!(await knowsCatalogs())) return false
  let parsed: Inventory
  try {
    parsed = SanluongLoImport.compare()
  } catch (error) {
    dialog.problem = reasonOf(error)
    return false
  }
  const { asOf, asOfSua, asOfFile, rows } = parsed
  const [day, replace] = [showDay(asOf), replaces(parsed)]
  const held = asOf ? await SanluongLoImport.scanPeriod() : null
  // Nobody agrees to a deletion whose size is not known.
  if (asOf && !held) {
    dialog.problem = `Chưa đọc được kỳ ${day} nên chưa ghi. Kiểm tra mạng rồi thử lại.`
    return false
  }
  if (!isScanned && countedSince(parsed).length) {
    dialog.problem = 'Chưa ghi: vừa có thêm cảnh báo màu đỏ. Xem rồi bấm "Ghi" lần nữa.'
    return false
  }
  if (replace && held) {
    const text = lines(
      `• Ghi đè hoàn toàn ${rows.length} bản kiểm kê — mọi trường không có trong file sẽ MẤT.`,
      !!held.thua.length && `• XOÁ ${held.thua.length} bản kiểm kê của lô không có trong file.`,
      '',
      'Không khôi phục lại được. Tiếp tục?',
    )
    if (!(await ask({ title: `🗑 THAY THẾ NGUYÊN KỲ ${day}`, text, yes: 'Thay thế kỳ này', danger: true }))) return false
  }
  // A workbook copied from the former inventory still bears its day.
  const other = (!replace && held?.khac) || []
  const known = other.length
  const overwritten = `Kỳ ${day} đang có ${known} bản kiểm kê khác với file (${some(other)}): số cây và diện tích của chúng sẽ bị GHI ĐÈ, không khôi phục lại được.`
  if (asOfSua) {
    const text = lines(
      `Ngày chốt bạn đặt (${day}) KHÁC tiêu đề trong file (${showDay(asOfFile) || '—'}).`,
      '',
      `Sẽ ghi ${rows.length} bản kiểm kê vào kỳ ${day}.`,
      !!known && overwritten,
      '',
      'Đúng ý bạn chứ?',
    )
    if (!(await ask({ title: 'Ngày chốt kiểm kê', text, yes: 'Đúng, ghi vào kỳ này' }))) return false
  } else if (known) {
    const text = lines(overwritten, '', 'Nếu đây là kỳ kiểm kê mới thì xem lại và sửa ngày chốt.')
    const yes = 'Ghi đè kỳ này'
    if (!(await ask({ title: `Kỳ ${day} đã có số liệu`, text, yes, no: 'Xem lại', danger: true }))) return false
  }

  const progress = (done: number, total: number) => {
    choice.busy = `Đang ghi ${done}/${total}…`
    redraw()
  }
  let result: Awaited<ReturnType<typeof SanluongLoImport.commit>>
  try {
    result = await SanluongLoImport.commit(progress, { force: choice.force, replace })
  } catch (error) {
    dialog.problem = `Lỗi ghi danh mục: ${reasonOf(error)}`
    return false
  } finally {
    choice.busy = 'Đang ghi…'
  }
  await reloadLots()
  SanluongCondition.clearCache()
  changed('lotRecords')
  const { written, hienTrang, xoa } = result
  const period = showDay(result.asOf)
  const codes = moved(parsed).map(({ ma }) => ma)
  void showAlert(
    lines(
      '✅ Xong.',
      `• Danh mục lô: cập nhật ${written} lô.`,
      ...(hienTrang
        ? [
            `• Kiểm kê: ghi ${hienTrang} bản cho kỳ ${period}.`,
            !!xoa && `• Đã xoá ${xoa} bản kiểm kê cũ không có trong file.`,
            '',
            `Vào tab “Giám sát & Hiện trạng” → chọn kỳ ${period} để xem.`,
          ]
        : ['• Không sinh kỳ kiểm kê (thiếu ngày chốt ở tiêu đề cột diện tích).']),
    ),
  ).then(() => (codes.length ? movePanelsWithLots(codes) : undefined))
}
