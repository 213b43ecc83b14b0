// Gallery of widgets: a table with filters, form and export, one whose reading fails, and figure tiles.
import { html } from 'lit-html'
import { dataTable } from '#components/tables/data-table'
import { ModalForm } from '#components/forms/modal-form'
import { mount } from '#components/page/mount'
import { StatsCards } from '#components/tables/stats-cards'
import { showToast } from '#components/toast'
import { addDays } from '#utils/dates'
import { showNumber } from '#utils/numbers'

interface Slip {
  id: string
  date: string
  team: string
  plate: string
  weight: number
  drc: number
  status: string
}

const statuses = ['approved', 'waiting', 'refused', 'draft']
const slips: Slip[] = Array.from({ length: 5000 }, (_, at) => ({
  id: `PC-${String(at + 1).padStart(4, '0')}`,
  date: addDays('2026-02-14', -Math.floor(at / 40)),
  team: `Đội ${(at % 12) + 1}`,
  plate: `61H-${200 + (at % 90)}.15`,
  weight: 1200 + ((at * 377) % 2800) + 0.5,
  drc: 27 + ((at * 13) % 80) / 10,
  status: statuses[at % 4]!,
}))

const form = ModalForm.create<Slip>('slipForm', {
  titleConfig: { create: '⚖️ Thêm phiếu cân', edit: ({ id }) => `⚖️ Sửa phiếu ${id}` },
  fields: [
    { key: 'plate', label: 'Biển số xe', required: true, placeholder: '61H-204.15' },
    { key: 'date', label: 'Ngày cân', type: 'date', required: true, defaultValue: '2026-02-14' },
    {
      key: 'team',
      label: 'Đội',
      type: 'select',
      placeholder: '— Chọn đội —',
      options: Array.from({ length: 12 }, (_, at) => ({ value: `Đội ${at + 1}`, label: `Đội ${at + 1}` })),
    },
    { key: 'time', label: 'Giờ cân', type: 'time', hint: 'Gõ 605 thành 06:05.' },
    { key: 'weight', label: 'Mủ nước', type: 'number', unit: 'kg', decimals: 1, amount: true, min: 1, max: 20000 },
    { key: 'drc', label: 'DRC', type: 'number', unit: '%', min: 10, max: 80 },
    { key: 'more', label: 'Thông tin thêm', type: 'section' },
    { key: 'checked', type: 'checkbox', label: 'Đã kiểm chất lượng' },
    { key: 'note', label: 'Ghi chú', type: 'textarea', full: true },
  ],
  async onSave(data, id) {
    await new Promise((done) => setTimeout(done, 600))
    if (data.plate === 'x') throw new Error('Máy chủ không trả lời')
    const slip = slips.find((one) => one.id === id)
    if (slip) Object.assign(slip, data)
    table.setData(slips)
    showToast('Đã lưu phiếu cân.', 'success')
  },
})

const table = dataTable<Slip>({
  columns: [
    { key: 'id', header: 'Số phiếu', sortable: true, searchable: true, bold: true },
    { key: 'date', header: 'Ngày', type: 'date', sortable: true },
    { key: 'team', header: 'Đội', sortable: true, searchable: true },
    { key: 'plate', header: 'Biển số xe', searchable: true },
    { key: 'weight', header: 'Mủ nước (kg)', type: 'number', decimals: 1, sortable: true },
    {
      key: 'drc',
      header: 'DRC',
      type: 'percent',
      sortable: true,
      // By itself the column writes 27.0%.
      format: (drc: number) => `${showNumber(drc, 1)}%`,
    },
    {
      key: 'status',
      header: 'Trạng thái',
      type: 'badge',
      badgeMap: {
        approved: { label: 'Đã duyệt', cls: 'ok' },
        waiting: { label: 'Chờ duyệt', cls: 'warn' },
        refused: { label: 'Trả lại', cls: 'bad' },
        draft: { label: 'Bản nháp' },
      },
    },
    {
      key: '_actions',
      header: 'Thao tác',
      type: 'actions',
      actions: [
        { icon: 'Sửa', cls: 'edit', title: 'Sửa phiếu', onClick: (slip) => form.open(slip) },
        {
          icon: 'Xóa',
          cls: 'delete',
          visible: (slip) => slip.status === 'draft',
          onClick: () => showToast('Xóa', 'info'),
        },
      ],
    },
  ],
  filters: [
    {
      key: 'status',
      label: 'Trạng thái',
      options: [
        { value: '', label: 'Mọi trạng thái' },
        { value: 'approved', label: 'Đã duyệt' },
        { value: 'waiting', label: 'Chờ duyệt' },
      ],
    },
  ],
  dateFilter: { key: 'date' },
  searchPlaceholder: 'Số phiếu, đội, biển số xe…',
  showExport: true,
  exportFileName: 'Phieu-can',
  exportTitle: 'Phiếu cân',
  toolbar: { onCreate: () => form.open(), createLabel: '+ Thêm phiếu cân' },
  pageSize: 12,
})

const failingTable = dataTable<Slip>({ columns: [{ key: 'id', header: 'Số phiếu' }], showSearch: false, pageSize: 5 })

export const open = () => {
  table.setData(slips)
  void failingTable.load(() => new Promise((_, fail) => setTimeout(() => fail(new Error('offline')), 900)))
}

export const view = () => html`
  <div
    id="galleryStats"
    ${mount(() => {
      const cards = StatsCards.create('galleryStats', {
        cards: [
          { id: 'total', label: 'Tổng tồn kho (tấn)', icon: '📊', variant: 'info' },
          { id: 'packed', label: 'Đóng gói hôm nay (tấn)', icon: '📦', variant: 'success' },
          { id: 'sent', label: 'Xuất kho hôm nay (tấn)', icon: '🚛', variant: 'accent' },
          { id: 'low', label: 'Sắp hết hàng', icon: '⚠️', variant: 'warning' },
        ],
      })
      cards.update({ total: 1234.5, packed: 12.5, sent: null, low: 2 })
    })}
  ></div>
  ${table.view()} ${failingTable.view()}
`
