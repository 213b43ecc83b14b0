// All packages of the list at a glance, when none is open.
import { dataTable } from '#components/data-table'
import { quyTrinhGoi } from '#hosomuasam/core/procedure'
import { S } from '#hosomuasam/page'
import { giaGoi } from './sidebar'
import { moGoi } from './open-package'

const table = dataTable<Row>({
  searchPlaceholder: 'Tìm gói, phòng, người lập…',
  emptyText: 'Chưa có gói thầu nào.',
  columns: [
    { key: 'ten', header: 'Gói thầu', style: 'k-wrap', bold: true },
    { key: 'phong', header: 'Phòng' },
    { key: 'hinhThuc', header: 'Hình thức' },
    { key: 'gia', header: 'Giá trị (đ)', type: 'number' },
    { key: 'nguoi', header: 'Người lập' },
    { key: 'sua', header: 'Sửa gần nhất', type: 'date' },
  ],
  onRowClick: ({ id }) => moGoi(id),
})

const rowOf = (goi: (typeof S.dsGoi)[number]) => ({
  id: goi.id,
  ten: goi.ten_goi || '(chưa đặt tên)',
  phong: goi.pb?.ma ?? '',
  hinhThuc: quyTrinhGoi(goi).ten,
  gia: giaGoi(goi) || null,
  nguoi: goi.tao_boi_ten ?? '',
  sua: goi.sua_luc,
})
type Row = ReturnType<typeof rowOf>

let shown: typeof S.dsGoi | undefined

export function veTheoDoi() {
  if (shown !== S.dsGoi) {
    shown = S.dsGoi
    table.setData(shown.map(rowOf))
  }
  return table.view()
}
