// The book of contractors that all packages share. An entry belongs to whoever made it.
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { type BookEntry, contractorId } from '#hosomuasam/core/contractors'
import { tenThuong } from '#hosomuasam/core/names'
import { isSameFirmName } from '#hosomuasam/core/paid-twice'
import { on } from '#hosomuasam/events'
import { page } from '#hosomuasam/page'
import { C_NT } from '#records/procurement'
import { answered, collection, db, doc, getDocs, runTransaction, serverTimestamp } from '#utils/db'
import { byText } from '#utils/text'

export async function taiNhaThau() {
  const found = answered(await getDocs(collection(db, C_NT)))
  page.contractors = found.docs
    .map((one) => ({ ...(one.data() as BookEntry), id: one.id }))
    .sort(byText(({ ten }) => ten))
}

/** Keeps the open package's contractor. */
export async function luuNhaThau() {
  const ncc = page.package?.ncc
  if (!ncc?.ten.trim()) return showToast('Chưa có tên nhà thầu', 'error')
  const { uid = '' } = me.record ?? {}
  const record = {
    ...ncc,
    ten_thuong: ncc.ten_thuong || tenThuong(ncc.ten),
    sua_luc: serverTimestamp(),
    sua_boi: uid,
  }
  const book = collection(db, C_NT)
  const code = contractorId(ncc.mst)
  const ref = code ? doc(book, code) : doc(book)
  // The name was typed over, and the tax code below is still the former firm's: everybody would get the one for the other.
  const known = page.contractors.find(({ id }) => id === code)
  if (known && !isSameFirmName(known.ten, ncc.ten)) {
    const text = `Danh bạ ghi mã số thuế này là của ${known.ten_thuong || known.ten}. Chỉ lưu nếu chính công ty đó đã đổi tên.`
    const isRenamed = await ask({
      title: `Mã số thuế ${code} là của ${ncc.ten_thuong || ncc.ten}?`,
      text,
      yes: 'Đúng, công ty đã đổi tên',
      no: 'Xem lại mã số thuế',
    })
    if (!isRenamed) return
  }
  try {
    const taken = await runTransaction(db, async (transaction) => {
      const stored = (await transaction.get(ref)).data()
      if (stored && stored.tao_boi !== uid && !me.isAdmin) return true
      // What is blank in this package is no reason to forget it.
      const filled = Object.fromEntries(Object.entries(record).filter(([, value]) => value !== ''))
      if (stored) transaction.set(ref, filled, { merge: true })
      else transaction.set(ref, { ...record, tao_boi: uid })
      return false
    })
    if (taken)
      return showToast(
        `Nhà thầu MST ${ncc.mst} đã có trong danh bạ (người khác lưu) — chỉ người đó hoặc CNTT sửa được. ` +
          'Gói này vẫn dùng đúng thông tin bạn nhập.',
        'error',
      )
  } catch (error) {
    console.error(error)
    return showToast(`Không lưu được: ${reasonOf(error)}`, 'error')
  }
  showToast('Đã lưu vào danh bạ nhà thầu', 'info')
  await taiNhaThau().catch(console.error) // it is stored all the same
  redraw()
}

on('click', '#btnLuuNhaThau', luuNhaThau)
