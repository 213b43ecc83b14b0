// What the inventory's screens share: the period's lists on the context, the choice of a site, doubts, and deleting a record.
import { askOnce } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import type { InventoryLine } from '#records/carbon'
import { carbonApi } from '#nortanegreen/api/api'
import type { WritableTable } from '#nortanegreen/api/contract'
import { forms } from '#nortanegreen/ui/form-kit'
import type { ScreenContext } from '#nortanegreen/ui/screen'
import { tools } from '#nortanegreen/ui/tools'
import { unaccented } from '#utils/text'

/** Lines, products and sites as they stand now. */
export async function loadInventory(ctx: ScreenContext) {
  const id = ctx.duAnId!
  const [lciDS, products, sites] = await Promise.all([
    carbonApi.danhMuc.lci(id),
    carbonApi.danhMuc.sanPham(id),
    carbonApi.danhMuc.diaDiem(id),
  ])
  Object.assign(ctx, { lciDS, products, sites })
}

export const siteChoices = (ctx: ScreenContext) => [
  { gt: null, nhan: '— chưa gán —' },
  ...(ctx.sites ?? []).map(({ id, ten }) => ({ gt: id, nhan: ten })),
]
/** A chosen record: a select answers text. */
export const chosenId = (chosen: unknown) => (chosen == null || chosen === '' ? null : Number(chosen))

/** A slipped comma makes a hundred of one, or one of a hundred. */
const SLIP_FACTOR = 50

/** A quantity that is far from what stood there is asked about once (`form` remembers it); who says no stays in the form. */
export async function askIfFarOff(name: string, before: unknown, now: unknown, unit: unknown, form: object) {
  const times = Number(now) / Number(before)
  if (!(times > 0) || !Number.isFinite(times) || (times < SLIP_FACTOR && times > 1 / SLIP_FACTOR)) return
  const shown = (value: unknown) => tools.soLuong(value, Number(value) < 1 ? 6 : undefined)
  const change = `${name} từ ${shown(before)} thành ${shown(now)} ${String(unit ?? '')}`.trim()
  if (!(await askOnce([change], form))) throw new Error(`Xem lại ${name.toLowerCase()}.`)
}

type Luong = Pick<InventoryLine, 'so_luong' | 'don_vi'>

/** 3.25 tonnes whose unit is made to fit a factor for kilograms would count for 3.25 kilograms. */
export async function askIfOnlyUnitChanged(before: Luong | undefined, now: Luong, form: object) {
  if (!before?.so_luong || before.so_luong !== now.so_luong) return
  if (!before.don_vi || !now.don_vi || unaccented(before.don_vi) === unaccented(now.don_vi)) return
  const change = `Đơn vị từ ${before.don_vi} thành ${now.don_vi}, số lượng vẫn là ${tools.soLuong(now.so_luong)}`
  if (!(await askOnce([change], form))) throw new Error('Xem lại số lượng.')
}

interface CauHoi {
  tieuDe: string
  noiDung: unknown
  nhanDongY: string
}

/** `ask` may read what the deletion would touch. */
export async function deleteRecord(
  ctx: ScreenContext,
  table: WritableTable,
  id: number,
  ask: () => CauHoi | Promise<CauHoi>,
  after: () => Promise<void> = () => ctx.tinhLai(false),
) {
  const owner = table === 'he_so_phat_thai' ? undefined : { du_an_id: ctx.duAnId }
  try {
    const { tieuDe, noiDung, nhanDongY } = await ask()
    if (!(await forms.xacNhan(tieuDe, noiDung, { nhanDongY, nguyHiem: true }))) return
    await ctx.whileBusy(() => carbonApi.ghi.xoa(table, id, owner))
  } catch (error) {
    console.error(error)
    showToast(reasonOf(error), 'error')
    return
  }
  await after()
}
