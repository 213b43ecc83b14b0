// What the page reads at its start: packages, their index, the settings.
import { CAU_HINH_MAC_DINH } from '#hosomuasam/constants'
import { S, xemHet } from '#hosomuasam/page'
import { C_CH, C_CM, C_GOI, type Goi, type IndexEntry, type ProcurementSettings } from '#records/procurement'
import { collection, db } from '#utils/db'
import { instantOf } from '#utils/dates'
import { modules } from '#utils/modules'
import { readMany, type Where } from '#utils/whole-collection'

/** Straight from the server: a company has hundreds of packages. */
const rowsOf = async <Row>(name: string, conditions?: Where) =>
  (await readMany<Row>(collection(db, name), conditions)).map(({ id, data }) => ({ ...data, id }))

const changed = ({ sua_luc }: Goi) => instantOf(sua_luc)?.getTime() ?? 0
export const byChange = (a: Goi, b: Goi) => changed(b) - changed(a)

export async function taiDsGoi() {
  const own: Where = [['tao_boi', '==', modules.currentUser?.uid ?? '']]
  const found = await rowsOf<Goi>(C_GOI, xemHet() ? [] : own)
  S.dsGoi = found.filter(({ da_xoa }) => !da_xoa).sort(byChange)
}

/** The server keeps it with every save, of all departments. */
export async function taiChiMuc() {
  S.chiMuc = await rowsOf<IndexEntry>(C_CM)
}

/** The company's settings, and the signers that departments have saved as their own (`tp_CODE`). */
export async function taiCauHinh() {
  const found = await rowsOf<object>(C_CH)
  S.cauHinh = { ...CAU_HINH_MAC_DINH, ...(found.find(({ id }) => id === 'chung') as Partial<ProcurementSettings>) }
  S.tpPhong = Object.fromEntries(
    found.flatMap(({ id, ...rest }) =>
      id.startsWith('tp_') ? [[id.slice(3), rest as (typeof S.tpPhong)[string]]] : [],
    ),
  )
}
