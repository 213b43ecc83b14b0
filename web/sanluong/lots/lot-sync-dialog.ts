// Rebuilds the lot catalog from the garden map, under standard codes, after a backup of the old one.
import { html, nothing } from 'lit-html'
import { ask, type Dialog, openDialog, showAlert } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { capped } from '#components/tables/unroll'
import { EudrPlots } from '#eudr/plots/plots'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { lotsFromMap, type SyncLot, syncOrphans, syncWrites } from '#sanluong/lots/core/lot-sync'
import { doiName } from '#sanluong/core/names'
import { loadLo, loadPc, readNow } from '#sanluong/catalogs'
import { LOS, PCS, type WithId, unreadCatalogs } from '#sanluong/page'
import { guardEdit } from '#sanluong/rights'
import { COL } from '#records/garden'
import type { Lot } from '#records/lots'
import { inTransactions } from '#utils/documents/batches'
import { today } from '#utils/dates'
import { collection, db, doc, getDocsFromServer } from '#utils/db'
import { type Cell, saveSheet } from '#utils/papers/excel'
import { showNumber } from '#utils/numbers'
import { knowsCatalogs } from './lot-audits'
import { lotKeyNow } from './lot-codes'
import { hasWeighings, reloadLots, changeStamp } from './lot-store'

/** What the last preview showed. */
let _syncLo: SyncLot[] = []
let _syncOrphans: WithId<Lot>[] = []

export async function openSyncLo() {
  if (!guardEdit()) return
  await readNow(loadLo, loadPc)
  if (!(await knowsCatalogs())) return
  const plots = await EudrPlots.ensureLoaded().catch(() => [])
  _syncLo = lotsFromMap(LOS, plots)
  if (!_syncLo.length) return showAlert('Chưa nạp được lô bản đồ (mở tab Bản đồ vườn cây trước).')
  _syncOrphans = syncOrphans(LOS, _syncLo)
  openDialog({
    id: 'syncLoOv',
    title: '⬇ Đồng bộ danh mục lô từ bản đồ',
    size: 'xl',
    guard: false,
    body: preview,
    buttons: () =>
      html`<span id="syncLoHint" class="order-first me-auto"
        >Ghi ${_syncLo.length} lô · xóa ${_syncOrphans.length} lô ngoài GeoJSON (có backup).</span
      >`,
    save: { id: 'syncLoBtn', label: '💾 Đồng bộ', busy: 'Đang ghi…', run: commitSyncLo },
  })
}

const renamed = ({ isNew, oldCode, ma }: SyncLot) => !isNew && oldCode !== ma
/** What changes most stands first: among a thousand lots nobody would find it. */
const weight = (lot: SyncLot) => (renamed(lot) ? 2 : Number(lot.isNew))
const heaviestFirst = () => [..._syncLo].sort((one, other) => weight(other) - weight(one))

function preview() {
  const count = (test: (lot: SyncLot) => boolean) => _syncLo.filter(test).length
  const [added, moved, teamless] = [count((lot) => lot.isNew), count(renamed), count((lot) => !lot.idphongban)]
  return html`<div class="alert alert-info" id="syncLoSummary">
      GeoJSON có <b>${_syncLo.length}</b> lô · ${added} tạo mới · ${_syncLo.length - added} cập
      nhật${
        moved ? ` · ${moved} đổi mã chuẩn` : ''
      }${_syncOrphans.length ? html` · <b class="text-danger">XÓA ${_syncOrphans.length} lô ngoài GeoJSON</b>` : ''}${
        teamless ? ` · ${teamless} chưa rõ đội` : ''
      }<br />
      Mã chuẩn = đội + số lô (đổi <code>_</code>→<code>.</code>) + năm. Giữ ĐIỂM TIẾP NHẬN (gán sau). Tự backup trước
      khi ghi.
    </div>
    <div class="k-scroll">
      <table class="table table-hover k-table">
        <thead>
          <tr>
            <th>Mã lô</th>
            <th>Tên lô</th>
            <th>Đội</th>
            <th>Năm trồng</th>
            <th class="k-num">Diện tích (ha)</th>
            <th>Giống</th>
            <th>Trạng thái</th>
          </tr>
        </thead>
        <tbody id="syncLoRows">
          ${capped(heaviestFirst(), 600, 7, row, 'lô')}
        </tbody>
      </table>
    </div>`
}

const row = (lot: SyncLot) =>
  html`<tr>
    <td>
      <b>${lot.ma}</b>${renamed(lot) ? html`<br /><small class="text-secondary">cũ: ${lot.oldCode}</small>` : nothing}
    </td>
    <td>${lot.ten_lo}</td>
    <td>${doiName(lot.idphongban) || lot.idphongban || '— chưa rõ —'}</td>
    <td>${lot.namTrong}</td>
    <td class="k-num">
      ${lot.dienTich ? showNumber(lot.dienTich, 2) : ''}${lot.dienTich && lot.manh > 1 ? ` (${lot.manh} mảnh)` : ''}
    </td>
    <td>${lot.giong}</td>
    <td>
      ${
        lot.isNew
          ? html`<span class="k-st info">Mới</span>`
          : renamed(lot)
            ? html`<span class="k-st warn">Đổi mã</span>`
            : html`<span class="k-st">Cập nhật</span>`
      }
    </td>
  </tr>`

/** How many of these lots have panels or weighings that would refer to nothing. */
async function countReferred(lots: readonly WithId<Lot>[]) {
  if (unreadCatalogs.has('phancao')) throw new Error('chưa tải được danh mục phần cạo.')
  const tapped = new Set(PCS.map((panel) => lotKeyNow(panel.idvc_danhmuc_lo)))
  const others = lots.filter((lot) => !tapped.has(lotKeyOf(lot.idvc_danhmuc_lo)))
  const weighed = await Promise.all(others.map((lot) => hasWeighings(lot)))
  return lots.length - others.length + weighed.filter(Boolean).length
}

async function commitSyncLo(dialog: Dialog) {
  if (!guardEdit() || !_syncLo.length) return false
  let writing = false
  try {
    const referred = await countReferred(_syncOrphans)
    const codes = _syncOrphans.map((lot) => lot.idvc_danhmuc_lo)
    const text = [
      'Chuẩn hóa danh mục lô từ GeoJSON:',
      `• Ghi ${_syncLo.length} lô (mã chuẩn).`,
      '• Đổi mã cũ → mã chuẩn (giữ điểm tiếp nhận).',
    ]
    // The map may be older than the code: a lot that was planted anew would get its former trees back.
    const former = _syncLo.filter((lot) => renamed(lot) && lotKeyOf(lot.oldCode) !== lot.ma)
    if (former.length) {
      const some = former.slice(0, 5).map(({ oldCode, ma }) => `${oldCode} → ${ma}`)
      text.push(
        `   ⚠ ${former.length} lô đã được sửa mã trong danh mục sẽ TRỞ LẠI mã và năm trồng của bản đồ: ${some.join(', ')}${former.length > 5 ? '…' : ''}`,
      )
    }
    if (codes.length)
      text.push(
        `• XÓA ${codes.length} lô KHÔNG có trong GeoJSON: ${codes.slice(0, 5).join(', ')}${codes.length > 5 ? '…' : ''}`,
      )
    if (referred) text.push(`   ⚠ ${referred} lô trong số đó đang có phần cạo hoặc phiếu cân: chúng sẽ MỒ CÔI.`)
    text.push('', 'Tự tải file backup danh mục cũ trước. Tiếp tục?')
    const sure = await ask({
      title: 'Đồng bộ danh mục lô',
      text: text.join('\n'),
      yes: 'Đồng bộ',
      danger: codes.length > 0,
    })
    if (!sure) return false

    // What is moved and saved is the catalog of now, not the page's copy.
    const { docs } = await getDocsFromServer(collection(db, COL.lo))
    const stored = docs.map((one) => ({ ...(one.data() as Lot), id: one.id }))
    await _exportLoBackup(stored)
    const writes = syncWrites(_syncLo, _syncOrphans, stored, changeStamp())
    writing = true
    const at = (id: string) => doc(db, COL.lo, id)
    await inTransactions(db, writes, (batch, { id, data, whole, remove }) => {
      if (!data) return batch.delete(at(id))
      batch.set(at(id), data, { merge: !whole })
      if (remove) batch.delete(at(remove))
    })
  } catch (error) {
    dialog.problem = `Lỗi đồng bộ: ${reasonOf(error)}`
    if (writing) await reloadLots()
    return false
  }
  await reloadLots()
  void showAlert(
    `✅ Chuẩn hóa xong: ${_syncLo.length} lô (mã chuẩn), xóa ${_syncOrphans.length} lô ngoài GeoJSON. Giờ gán ĐIỂM TIẾP NHẬN cho từng lô.`,
  )
}

const BACKUP = 'idvc_danhmuc_lo ten_lo idphongban idbophan namTrong dienTich giong chung_chi'.split(' ')

/** Every field of every lot: deleted ones can be entered again from it. */
async function _exportLoBackup(lots: readonly WithId<Lot>[]) {
  if (!lots.length) return
  const others = new Set(lots.flatMap((lot) => Object.keys(lot)))
  for (const known of ['id', 'nam_trong', ...BACKUP]) others.delete(known)
  const fields = [...BACKUP, ...[...others].sort()]
  const rows = lots.map((lot) => {
    const values = { ...lot, namTrong: lot.namTrong ?? lot.nam_trong } as Record<string, unknown>
    return [lot.id, ...fields.map((name) => cell(values[name]))]
  })
  await saveSheet([['docId', ...fields], ...rows], 'DanhMucLoCu', `Backup_DanhMucLo_${today()}.xlsx`)
}

const cell = (value: unknown): Cell => (value && typeof value === 'object' ? JSON.stringify(value) : (value as Cell))
