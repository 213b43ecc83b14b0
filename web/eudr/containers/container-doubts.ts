// What hardly can be in the containers of a delivery, and is asked about once before they are saved.
import type { Container } from '#records/containers'
import { gradeKey } from '#records/factories'
import type { Instruction } from '#records/orders'
import { isMistyped, isOfContainer } from '#eudr/containers/core/container-number'
import { lotById } from '#eudr/lots/lot-store'
import { orderBook as contracts } from '#eudr/orders/contract-store'
import { hasLeft } from '#eudr/settled'
import { showNumber, sum } from '#utils/numbers'
import { containers } from './container-store'
import type { ContainerJob } from './container-write'

interface Delivery {
  /** Without those that have left or were declared: their goods stay. */
  packed: readonly ContainerJob[]
  instruction: Pick<Instruction, 'id' | 'diCode' | 'bales' | 'product' | 'status'>
  /** Bales that a container takes. */
  most: number
  unit: string
}

/** The delivery's grade is declared of all that lies in its containers. */
const otherGrades = ({ packed, instruction: { product = '' } }: Delivery) =>
  packed
    .flatMap(({ data }) => data.lotEntries ?? [])
    .flatMap(({ lotId }) => {
      const { code = lotId, product: grade } = lotById(lotId) ?? {}
      const isOther = !!product && !!grade && gradeKey(grade) !== gradeKey(product)
      return isOther ? `Lô ${code} là ${grade}, mà chỉ thị giao ${product}.` : []
    })

/** "Lấy hết" of one lot too many, or a digit. */
const overloaded = ({ packed, most }: Delivery) =>
  packed.flatMap(({ data: { containerCode, totalBales = 0 }, before }) =>
    totalBales > most && totalBales !== before?.totalBales
      ? `${containerCode} chở ${showNumber(totalBales)} bành, mà sức chứa là ${showNumber(most)} bành.`
      : [],
  )

/** Contracts allow some hundredths more or less; beyond that the goods were meant for another delivery. */
const MAX_SHARE = 1.1
function beyondDelivery({ packed, instruction: { id, diCode = '', bales = 0 }, unit }: Delivery) {
  const of = (list: readonly (Partial<Container> | undefined)[]) =>
    sum(list.map((one) => (one?.diId === id ? (one.totalBales ?? 0) : 0)))
  const now = of(packed.map(({ data }) => data))
  const all = now + of(containers.filter((one) => !packed.some((job) => job.id === one.id)))
  const isBeyond = bales > 0 && now > of(packed.map(({ before }) => before)) && all > bales * MAX_SHARE
  return isBeyond
    ? [`Chỉ thị ${diCode} giao ${showNumber(bales)} ${unit}, mà các container chở ${showNumber(all)}.`]
    : []
}

/** Buyers and the customs hold these against what stands on the doors. */
function misread(jobs: readonly ContainerJob[]) {
  const others = containers.filter(({ id }) => !jobs.some((job) => job.id === id))
  const all: Partial<Container>[] = [...jobs.map(({ data }) => data), ...others]
  return jobs.flatMap(({ data, before }) => {
    const { containerCode, containerNo = '', sealCode, diId } = data
    const twin = (has: (one: Partial<Container>) => boolean) =>
      all.find((one) => one !== data && has(one))?.containerCode
    const isNewBox = isOfContainer(containerNo) && containerNo !== before?.containerNo
    const sameBox = isNewBox && twin((one) => one.containerNo === containerNo && (one.diId === diId || !hasLeft(one)))
    const sameSeal = !!sealCode && sealCode !== before?.sealCode && twin((one) => one.sealCode === sealCode)
    return [
      isNewBox && isMistyped(containerNo) ? `Số container ${containerNo} sai một chữ hay số: xem lại trên cửa.` : '',
      sameBox ? `${containerCode} và ${sameBox} cùng số container ${containerNo}.` : '',
      sameSeal ? `${containerCode} và ${sameSeal} cùng số seal ${sealCode}.` : '',
    ].filter(Boolean)
  })
}

/** A sale was called off after its papers were sent: by their code its buyer reads who gets the goods, and that one the bill. */
export function keptFrom(was: string | undefined, is: string | undefined, before: Container, data: Partial<Container>) {
  if (!was || was === is) return []
  const { containerCode, billNo, destination } = before
  const kept = [
    data.containerCode === containerCode && `mã ${containerCode}`,
    billNo && data.billNo === billNo && `vận đơn ${billNo}`,
    destination && data.destination === destination && `nơi đến ${destination}`,
  ].filter(Boolean)
  return kept.length
    ? [
        `${containerCode} trước đây xếp cho ${was}, vẫn giữ ${kept.join(', ')}. ${is || 'Khách mới'} đọc được những số này, và ai giữ giấy tờ cũ đọc được khách mới: giấy tờ đã gửi thì đổi mã.`,
      ]
    : []
}
const ofFormerBuyer = ({ packed }: Delivery) =>
  packed.flatMap(({ data, before }) => {
    const buyerOf = ({ orderId, orderCode }: Partial<Container>) => contracts.byId(orderId)?.buyerName || orderCode
    return before ? keptFrom(buyerOf(before), buyerOf(data), before, data) : []
  })

/** What was packed for a delivery stays in its containers when the delivery is called off, or its contract deleted. */
const calledOff = ({ packed, instruction: { diCode = '', status } }: Delivery) =>
  packed.flatMap(({ data, before }) => {
    const { containerCode, orderId, orderCode = '' } = data
    const contract = contracts.byId(orderId)
    const leaves = (what: string) => `${what}, mà ${containerCode} được ghi là xuất đi.`
    if (!hasLeft(data) || (before && hasLeft(before))) return []
    if (status === 'cancelled') return leaves(`Chỉ thị ${diCode} đã hủy`)
    if (contract?.status === 'cancelled') return leaves(`Hợp đồng ${contract.orderCode} đã hủy`)
    return orderId && !contract && contracts.loadedAt()
      ? `${leaves(`Hợp đồng ${orderCode} đã bị xóa`)} Hàng không có người mua và không khai DDS được: chọn hợp đồng khác cho chỉ thị trước.`
      : []
  })

/** `jobs`: also those whose seal alone is written down. */
export const doubtsOf = (jobs: readonly ContainerJob[], delivery: Delivery): string[] => [
  ...otherGrades(delivery),
  ...overloaded(delivery),
  ...beyondDelivery(delivery),
  ...misread(jobs),
  ...ofFormerBuyer(delivery),
  ...calledOff({ ...delivery, packed: jobs }), // declared before it left
]
