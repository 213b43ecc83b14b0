// What the layers of the inventory are called where lines are entered.
export const LAYER_LABELS: Record<string, string> = {
  NT_VAT_TU: 'Nông trường – vật tư',
  NT_HOAT_DONG: 'Nông trường – hoạt động',
  NM_NGUON: 'Nhà máy – theo sản phẩm',
  NM_DUNG_CHUNG: 'Nhà máy – dùng chung',
}
