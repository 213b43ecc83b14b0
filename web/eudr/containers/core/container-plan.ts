// How the units of a delivery instruction are spread over its containers.
import type { Container } from '#records/containers'
import { CONT_TONS_MAC_DINH, type Instruction, MOST_CONTAINERS } from '#records/orders'
import { instantOf } from '#utils/dates'

/** Never rounded up: a container must not be overloaded. */
export const balesPerContainer = (tons: number | undefined, baleWeight: number | undefined) =>
  baleWeight ? Math.floor(((tons || CONT_TONS_MAC_DINH) * 1000) / baleWeight) : 0

export const containerCount = (bales: number, perContainer: number) =>
  bales > 0 && perContainer > 0 ? Math.ceil(bales / perContainer) : 0

const balesInEach = ({ balesPerCont = 0, contTons, baleWeight }: Instruction) =>
  balesPerCont > 0 ? balesPerCont : balesPerContainer(contTons, baleWeight)

export interface Slot {
  seq: number
  container?: Container
}
export interface ContainerPlan {
  /** Units of a full container, and of the whole instruction. */
  bpc: number
  tong: number
  /** In the other containers of the instruction, and what none has taken yet. */
  khac: number
  conLai: number
  /** What the open slot should hold. */
  target: number
  seq: number
  /** Containers as planned, and how many there are. */
  soCont: number
  co: number
  slots: Slot[]
}

const created = ({ createdAt }: Container) => instantOf(createdAt)?.getTime() ?? Infinity

/** The containers keep the slots that they were packed in; those without one take the free ones from the front. */
export function containerPlan(
  instruction: Instruction,
  containers: readonly Container[],
  editedId = '',
  wanted = 0,
): ContainerPlan {
  const bpc = balesInEach(instruction)
  const tong = instruction.bales ?? 0
  const soCont = instruction.soCont || Math.min(containerCount(tong, bpc), MOST_CONTAINERS)
  const own = containers
    .filter(({ diId }) => diId === instruction.id)
    .sort((one, other) => (created(one) < created(other) ? -1 : created(one) > created(other) ? 1 : 0))
  const taken = new Map<number, Container>()
  const firstFree = () => {
    let seq = 1
    while (taken.has(seq)) seq++
    return seq
  }
  const homeless = own.filter((one) => {
    const seq = one.contSeq ?? 0
    if (seq < 1 || taken.has(seq)) return true
    taken.set(seq, one)
    return false
  })
  for (const one of homeless) taken.set(firstFree(), one)
  const seq =
    [...taken].find(([, { id }]) => editedId && id === editedId)?.[0] ??
    (wanted > 0 && !taken.has(wanted) ? wanted : firstFree())
  const khac = own.reduce((sum, { id, totalBales = 0 }) => sum + (id === editedId ? 0 : totalBales), 0)
  const conLai = Math.max(0, tong - khac)
  const last = Math.max(soCont, seq, ...taken.keys())
  const slots = Array.from({ length: last }, (_, at): Slot => ({ seq: at + 1, container: taken.get(at + 1) }))
  const target = bpc ? slotQuota({ bpc, tong, soCont }, seq) : conLai
  return { bpc, tong, khac, conLai, target, seq, soCont, co: own.length, slots }
}

/** Who packs more containers than were planned reads so. */
export const placeText = (seq: number, planned = 0) =>
  `CONT ${seq}/${planned || 1}${planned && seq > planned ? ' (ngoài kế hoạch)' : ''}`

/** The last planned container takes what the full ones leave; one beyond the plan may be filled up. */
export const slotQuota = ({ bpc, tong, soCont }: Pick<ContainerPlan, 'bpc' | 'tong' | 'soCont'>, seq: number) =>
  seq === soCont ? Math.min(bpc, Math.max(0, tong - bpc * (soCont - 1))) : bpc
