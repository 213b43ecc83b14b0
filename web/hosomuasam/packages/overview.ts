// All packages of the list at a glance, when none is open.
import { dataTable } from '#components/tables/data-table'
import { dayFirst } from '#hosomuasam/core/dates'
import { vietHoaDau } from '#hosomuasam/core/names'
import { quyTrinhGoi } from '#hosomuasam/core/procedure'
import type { Progress } from '#hosomuasam/core/progress'
import { page } from '#hosomuasam/page'
import { today } from '#utils/dates'
import { mapInSlices } from '#utils/page/slices'
import { packagePrice } from './sidebar'
import { moGoi } from './open-package'
import { tienDo } from './progress'

const wraps = 'white-space:normal;min-width:11rem'

const table = dataTable<Row>({
  searchPlaceholder: 'Tìm gói, phòng, người lập…',
  emptyText: 'Chưa có gói thầu nào.',
  columns: [
    { key: 'ten', header: 'Gói thầu', style: wraps, bold: true },
    { key: 'phong', header: 'Phòng', phone: 'bare' },
    { key: 'hinhThuc', header: 'Hình thức', style: 'white-space:normal;min-width:7rem', phone: 'bare' },
    { key: 'gia', header: 'Giá trị (đ)', type: 'number', phone: 'first' },
    {
      key: 'trangThai',
      header: 'Tình trạng',
      type: 'badge',
      phone: 'bare',
      badgeMap: {
        moi: { label: 'Mới' },
        dang_lam: { label: 'Đang làm', cls: 'info' },
        sap_han: { label: 'Sắp đến hạn', cls: 'warn' },
        qua_han: { label: 'Quá hạn', cls: 'bad' },
        cho_tt: { label: 'Chờ thanh toán', cls: 'warn' },
        xong: { label: 'Xong', cls: 'ok' },
      },
    },
    { key: 'viec', header: 'Việc tiếp theo', style: wraps },
    { key: 'nguoi', header: 'Người lập' },
    { key: 'sua', header: 'Sửa gần nhất', type: 'date' },
  ],
  onRowClick: ({ id }) => moGoi(id),
})

/** What is next: on the payment, else the nearest deadline and the document that comes. */
function nextOf({ note, nextDeadline, nextDocument }: Progress) {
  if (note) return note
  const due = nextDeadline && `${nextDeadline.name}: ${dayFirst(nextDeadline.day)}`
  return [due, nextDocument && `tiếp: ${nextDocument}`].filter(Boolean).join(' · ')
}

const rowOf = (pack: (typeof page.packages)[number], progress = tienDo(pack)) => ({
  id: pack.id,
  ten: vietHoaDau(pack.ten_goi) || '(chưa đặt tên)',
  phong: pack.pb?.ma ?? '',
  hinhThuc: quyTrinhGoi(pack).name,
  gia: packagePrice(pack) || null,
  trangThai: progress.state,
  viec: nextOf(progress),
  nguoi: pack.tao_boi_ten ?? '',
  sua: pack.sua_luc,
})
type Row = ReturnType<typeof rowOf>

/** Packages of the list do not change: each save brings a new one. What is next changes with the day. */
const known = new WeakMap<(typeof page.packages)[number], { day: string; row: Row }>()
function knownRow(pack: (typeof page.packages)[number]) {
  const [kept, day] = [known.get(pack), today()]
  if (kept?.day === day) return kept.row
  const row = rowOf(pack)
  known.set(pack, { day, row })
  return row
}

let shown: typeof page.packages | undefined
/** So many at once; the rows of thousands come in slices, and those from before stand until then. */
const MAX_IN_ONE_GO = 100

async function fill(packs: typeof page.packages) {
  const few = packs.filter((pack) => !known.has(pack)).length <= MAX_IN_ONE_GO
  const rows = few ? packs.map(knownRow) : await mapInSlices(packs, knownRow)
  if (shown === packs) table.setData(rows)
}

export function packagesOverview() {
  if (shown !== page.packages) void fill((shown = page.packages))
  return table.view()
}
