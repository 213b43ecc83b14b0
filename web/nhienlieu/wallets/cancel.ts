// The cancellation of an allocation: it stays in the ledger, an opposite entry takes its litres back.
import { html } from 'lit-html'
import { openDialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { typed } from '#components/screens'
import { showToast } from '#components/toast'
import { goiCF } from '#nhienlieu/page'
import { lamMoiVi } from './load'

/** `then`: shows again where the allocation stands. */
export function moHuyCap(refId: string, then: () => unknown) {
  // The dialog collects a reason and hands over to xacNhanHuyCap, which does the sending.
  openDialog({
    title: 'Huỷ phiếu cấp',
    id: 'hopLyDo',
    leaveOutside: true,
    guard: false,
    body: () =>
      html`<p>
          Huỷ phiếu sẽ lập một bút toán ngược trừ lại đúng số lít đã cấp. Phiếu gốc vẫn giữ trong sổ, gạch ngang.
        </p>
        <label class="form-label k-req" for="lyDoHuy">Lý do huỷ</label>
        <input class="form-control" id="lyDoHuy" autocomplete="off" />`,
    cancel: 'Giữ lại',
    save: { label: 'Huỷ phiếu', busy: 'Đang huỷ…', danger: true, run: () => xacNhanHuyCap(refId, then) },
  })
}

async function xacNhanHuyCap(refId: string, then: () => unknown) {
  // A reason is required. Without one, or when the server refuses, it answers false, having
  // cancelled nothing.
  const ghiChu = typed('lyDoHuy')
  if (!ghiChu) {
    showToast('Cần ghi lý do huỷ.', 'error')
    return false
  }
  try {
    // Just the reference and the reason are sent, no litres: the form does not say how much is
    // taken back.
    await goiCF('nhienLieuViCap', { kieu: 'huyCap', refId, ghiChu })
  } catch (error) {
    showToast(`Không huỷ được: ${reasonOf(error)}`, 'error')
    return false
  }
  showToast('Đã huỷ phiếu cấp.', 'success')
  // Stands outside the try: the cancellation is done by now, and a failed reading must not be
  // reported as a refused one. The wallets and the caller's list are read side by side.
  await Promise.all([lamMoiVi(), then()])
}
