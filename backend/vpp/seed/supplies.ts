// Office supplies of the sample company: a past session and the present one, the catalogue, and orders at every stage.
import { PERSONNEL } from '#records/personnel'
import { type RoleDefinition, USER_ROLES } from '#records/rights'
import {
  type OrderLine,
  type OrderStatus,
  SUPPLY_ORDERS,
  SUPPLY_PRODUCTS,
  SUPPLY_SESSIONS,
  type SupplyOrder,
  type SupplyProduct,
  type SupplySession,
} from '#records/supplies'
import { addDays, addMonths, today } from '#utils/dates'
import { countOf } from '#vpp/core/lines'
import { taoMaDK } from '#vpp/core/order-code'
import { dice } from '#backend/seed/dice'
import type { SampleRecords } from '#backend/seed/index'
import { departmentNames } from '#backend/seed/organisation'

/**
 * Builds the office supply records of the sample as one object from path to record. The constant
 * tables come first: the catalogue becomes numbered products, and each row names a requester, a
 * status, a session and whatever else its order says. `sample` turns them into two sessions placed
 * around today, the products, one order for each row, and the roles with their holder. A row's
 * position decides the date, the number of lines, the letter number and the id of its order, so a
 * row put in between shifts those behind it.
 */
const catalogue: Record<string, [name: string, unit: string][]> = {
  'Văn phòng': [
    ['Giấy A4 70gsm', 'Ram'],
    ['Giấy A4 80gsm', 'Ram'],
    ['Giấy A3 70gsm', 'Ram'],
    ['Bút bi xanh', 'Cây'],
    ['Bút bi đỏ', 'Cây'],
    ['Bút dạ quang vàng', 'Cây'],
    ['Bút lông dầu', 'Cây'],
    ['Bút chì 2B', 'Cây'],
    ['Bìa còng 7 cm', 'Cái'],
    ['Bìa lá A4', 'Cái'],
    ['Kẹp bướm 25 mm', 'Hộp'],
    ['Kim bấm số 10', 'Hộp'],
    ['Sổ tay A5', 'Cuốn'],
    ['Giấy ghi chú 3 x 3', 'Xấp'],
    ['Băng keo trong 5 cm', 'Cuộn'],
    ['Hồ dán khô', 'Thỏi'],
  ],
  'In ấn': [
    ['Mực in laser đen', 'Hộp'],
    ['Mực dấu đỏ', 'Lọ'],
    ['Giấy in nhiệt 80 mm', 'Cuộn'],
  ],
  'Điện tử': [
    ['Pin AA', 'Vỉ'],
    ['Pin AAA', 'Vỉ'],
    ['Chuột máy tính có dây', 'Cái'],
    ['USB 32 GB', 'Cái'],
  ],
  'Vệ sinh': [
    ['Khăn giấy hộp', 'Hộp'],
    ['Nước rửa tay 500 ml', 'Chai'],
    ['Nước lau sàn 1 lít', 'Chai'],
  ],
  'Nước uống': [
    ['Nước uống bình 20 lít', 'Bình'],
    ['Trà túi lọc', 'Hộp'],
  ],
  Khác: [
    ['Ổ khóa bấm', 'Cái'],
    ['Dây rút nhựa 20 cm', 'Bịch'],
  ],
}
/**
 * The ids follow the order of the catalogue: the first product is sp01, the thirtieth and last
 * sp30. A product put in between renumbers those behind it, and the last place has a meaning of
 * its own in `sample`.
 */
const products = Object.entries(catalogue)
  .flatMap(([category, list]) => list.map(([name, unit]) => ({ name, unit, category })))
  .map((product, at) => ({ ...product, id: `sp${String(at + 1).padStart(2, '0')}` }))

/**
 * Whoever a row names needs an entry here, since `sample` looks him up without a check; the
 * department has to be a key of `departmentNames`.
 */
const requesters: Record<string, [name: string, department: string]> = {
  doitruong: ['Phạm Văn Đội', 'doi-veloa'],
  sanxuat: ['Nguyễn Thị Ca', 'nha-may'],
  kiemnghiem: ['Võ Thị Nghiệm', 'chat-luong'],
  vanphong: ['Đỗ Thị Văn', 'hanh-chinh'],
  nv0015: ['Ngô Thị Bảo Trâm', 'ky-thuat'],
  nv0018: ['Mai Xuân Lộc', 'chat-luong'],
  nv0022: ['Lưu Thị Quỳnh', 'ke-hoach'],
}

/**
 * The last part is spread over the order after the common fields, so it wins over them.
 */
type Row = [requester: string, status: OrderStatus, session: 'now' | 'before', more?: Partial<SupplyOrder>]
const received = { deliveryStatus: 'Đã nhận', deliveryType: 'individual' } as const
const handedOut = { deliveryStatus: 'Chờ xác nhận', deliveryType: 'individual' } as const
const refused = (reason: string) => ({ rejectedByName: 'Phan Quốc Trị', rejectedAt: new Date(), reason })

const rows: Row[] = [
  ['sanxuat', 'Chờ ký eOffice', 'now'],
  ['kiemnghiem', 'Chờ ký eOffice', 'now'],
  ['nv0022', 'Chờ ký eOffice', 'now'],
  ['doitruong', 'Chờ Xuất Kho', 'now'],
  ['nv0015', 'Chờ Xuất Kho', 'now'],
  ['nv0018', 'Chờ Xuất Kho', 'now'],
  ['vanphong', 'Đã Xuất Kho', 'now', handedOut],
  ['sanxuat', 'Đã Xuất Kho', 'now', handedOut],
  ['kiemnghiem', 'Đã Xuất Kho', 'before', received],
  ['sanxuat', 'Đã Xuất Kho', 'before', received],
  ['nv0015', 'Đã Xuất Kho', 'before', received],
  ['doitruong', 'Chờ LĐĐV', 'before'],
  ['nv0018', 'Chờ CVP', 'before'],
  ['nv0022', 'Chờ LĐ', 'before'],
  ['sanxuat', 'Từ chối CVP', 'before', { approvals: { cvp: refused('Vượt định mức của đơn vị') } }],
  ['kiemnghiem', 'Từ Chối', 'before', { approvals: { ld: refused('Dùng hết hàng tồn trước') } }],
]

const roles: Record<string, string[]> = {
  admin: ['vpp:*'],
  vanthu: ['session:manage', 'product:manage'],
  kho: ['warehouse:issue'],
  cvp: ['approve:cvp', 'report:view', 'report:export'],
}

export function sample(): SampleRecords {
  const records: SampleRecords = {}
  const chance = dice(36)
  const now = today()
  const stamps = { createdAt: new Date(), updatedAt: new Date() }
  const by = { createdBy: 'vanphong', createdByName: 'Đỗ Thị Văn' }
  // In a day written YYYY-MM-DD the month stands at 5 to 7: 05 gives 5 / 3, rounded up to quarter
  // 2, and 12 gives 4.
  const named = (day: string) => `Quý ${Math.ceil(+day.slice(5, 7) / 3)}/${day.slice(0, 4)}`
  const earlier = addMonths(now, -3)
  // The keys are the words by which a row names its session. The present one began twelve days ago
  // and has eighteen to go; the past one ended three months ago.
  const sessions = {
    now: { id: 'dot-nay', name: `Đợt ${named(now)}`, startDate: addDays(now, -12), endDate: addDays(now, 18) },
    before: { id: 'dot-truoc', name: `Đợt ${named(earlier)}`, startDate: addDays(earlier, -12), endDate: earlier },
  }
  for (const [key, { id, name, startDate, endDate }] of Object.entries(sessions))
    records[`${SUPPLY_SESSIONS}/${id}`] = {
      name,
      startDate: new Date(startDate),
      endDate: new Date(endDate),
      status: key === 'now' ? 'open' : 'closed',
      description: '',
      orderCount: 0,
      ...by,
      createdAt: new Date(startDate),
      updatedAt: new Date(startDate),
    } satisfies Omit<SupplySession, 'id'>
  // The id goes into the path, not into the record. Only the last product is inactive, and the
  // orders below count on its place.
  for (const [at, { id, ...product }] of products.entries())
    records[`${SUPPLY_PRODUCTS}/${id}`] = {
      ...product,
      status: at === products.length - 1 ? 'inactive' : 'active',
      imageUrl: '',
      ...stamps,
    } satisfies Omit<SupplyProduct, 'id'>

  for (const [at, [requesterId, status, when, more]] of rows.entries()) {
    const [requesterName, department] = requesters[requesterId]!
    const { id: sessionId, name: sessionName, startDate } = sessions[when]
    // At most nine days and some hours after the start, so orders of the present session, begun
    // twelve days ago, lie in the past. Row 3 gets 1 + 3 = 4 days and 2 + 3 = 5 hours after
    // midnight UTC.
    const createdAt = new Date(Date.parse(addDays(startDate, 1 + (at % 9))) + (2 + (at % 7)) * 3_600_000)
    const items = new Map<string, OrderLine>()
    // Counts different products, two to five of them: row 3 needs 2 + 3 = 5. A product drawn twice
    // replaces its earlier line and leaves the size as it was, so the loop draws again.
    while (items.size < 2 + (at % 4)) {
      // One less than the length keeps the inactive product out of the orders: with 30 products
      // the index ends at 28.
      const { id: productId, name, unit } = products[Math.floor(chance() * (products.length - 1))]!
      items.set(productId, { productId, name, unit, quantity: 1 + Math.floor(chance() * 8) })
    }
    const lines = [...items.values()]
    const order: Omit<SupplyOrder, 'id'> = {
      sessionId,
      sessionName,
      requesterId,
      requesterName,
      requesterEmail: '',
      department: departmentNames[department]!,
      departmentId: department,
      items: lines,
      itemCount: countOf(lines),
      status,
      maDK: taoMaDK(createdAt, chance),
      createdAt,
      updatedAt: createdAt,
      ...more,
    }
    if (order.deliveryStatus) {
      const issuedAt = new Date(createdAt.getTime() + 4 * 86_400_000)
      Object.assign(order, { receiverId: requesterId, receiverName: requesterName })
      // Replaces the approvals as a whole: a row with a delivery status cannot bring its own in
      // `more`.
      order.approvals = { warehouse: { issuedAt, issuedBy: 'vanphong', issuedByName: 'Đỗ Thị Văn', notes: '' } }
      if (order.deliveryStatus === 'Đã nhận')
        order.approvals.received = {
          receivedAt: issuedAt,
          receivedBy: requesterId,
          receivedByName: requesterName,
        }
    }
    // Orders that wait for the warehouse or have left it carry a signed letter, row 3 the number
    // 24/ĐN; the other rows stay without one.
    if (status === 'Chờ Xuất Kho' || order.deliveryStatus)
      Object.assign(order, {
        vbSo: `${at + 21}/ĐN`,
        vbHash: `mau-${at}`,
        vanBanKy: { so: `${at + 21}/ĐN`, nhanLuc: createdAt, nhanBoi: 'vanphong' },
      })
    records[`${SUPPLY_ORDERS}/don-${String(at + 1).padStart(2, '0')}`] = order
  }

  for (const [role, permissions] of Object.entries(roles))
    records[`roleDefinitions/vpp_${role}`] = { permissions } satisfies Partial<RoleDefinition>
  // The account that the orders above name as clerk and as warehouse holds both roles. They go
  // into two records from this one value, so that both say the same.
  const held = { vpp: { roles: ['vanthu', 'kho'], departments: [] } }
  records[`${PERSONNEL}/vanphong`] = { appRolesCache: { vpp: { roles: held.vpp.roles } } }
  records[`${USER_ROLES}/vanphong`] = { appRoles: held }
  return records
}
