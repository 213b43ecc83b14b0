// Opens, saves and deletes a package. What was typed stays until it is stored, or until the person gives it up.
import { ask, type Dialog } from '#components/dialog'
import { whenBack } from '#utils/lists/coming-back'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { takeBack } from '#components/toast'
import { chiMucCuaGoi, duTruong, goiMoi } from '#hosomuasam/core/package'
import { on } from '#hosomuasam/events'
import { hop, toast } from '#hosomuasam/messages'
import { henLuu, luuGoi, openGoi, S } from '#hosomuasam/page'
import { C_GOI, type Goi } from '#records/procurement'
import { thisMoment, today } from '#utils/dates'
import { db, doc, getDocFromServer, serverTimestamp } from '#utils/db'
import { NewerVersion } from '#hosomuasam/versioned-save'
import { lastChangedFirst, coChiMuc, taiGoiMoiSua } from './lists'

const texts = {
  saved: '✓ Đã lưu',
  waiting: 'Chưa lưu…',
  saving: 'Đang lưu…',
  conflict: '⚠ Chưa lưu — xung đột',
  failed: '⚠ Lỗi lưu',
}
export const saveStatus = () => ({
  text: texts[openGoi.state],
  look: { saved: 'text-success', waiting: '', saving: '', conflict: 'text-danger', failed: 'text-danger' }[
    openGoi.state
  ],
})

const notSaved = ['Không lưu được', 'Còn một phần không lưu được'] as const

openGoi.events = {
  stamps: () => ({ sua_luc: serverTimestamp(), sua_boi: me.id, sua_boi_ten: me.name }),
  state: redraw,
  saved(id, stored) {
    if (id === openGoi.id) for (const text of notSaved) takeBack(`${text}:`)
    const row = { ...stored, id, sua_luc: thisMoment() }
    S.dsGoi = lastChangedFirst([...S.dsGoi.filter((one) => one.id !== id), ...(row.da_xoa ? [] : [row])])
    if (!row.tap) S.chiMuc = [...S.chiMuc.filter((one) => one.id !== id), { ...chiMucCuaGoi(row, today()), id }]
    redraw()
    // A colleague may be about to pay the same invoice.
    if (row.hoa_don?.so) coChiMuc(0).then(redraw, console.error)
  },
  failed(error, id, rest) {
    const conflict = error instanceof NewerVersion
    if (id !== openGoi.id)
      toast(`Không lưu được gói trước: ${conflict ? 'vừa bị sửa ở nơi khác' : reasonOf(error)}`, 'loi')
    else if (conflict) tellConflict(id, error.stored as Partial<Goi> | undefined)
    else toast(`${notSaved[rest ? 1 : 0]}: ${reasonOf(error)}`, 'loi')
  },
}

let conflictDialog: Dialog | undefined

function tellConflict(id: string, stored: Partial<Goi> = {}) {
  if (conflictDialog) return // it is still to be answered
  const writer = stored.sua_boi_ten || stored.sua_boi || '?'
  const { da_xoa } = stored
  conflictDialog = hop(
    `Gói này vừa ${da_xoa ? 'bị xoá' : 'được sửa'} ở nơi khác`,
    da_xoa
      ? `${writer} đã xoá gói trong lúc bạn đang sửa, nên thay đổi của bạn không lưu được. Hãy chép lại phần cần giữ.`
      : `${writer} đã lưu bản mới hơn trong lúc bạn đang sửa. Để không ghi đè mất phần của họ, app chưa lưu thay đổi của bạn. ` +
          'Bấm Tải lại để lấy bản mới nhất (phần bạn vừa gõ sẽ mất — hãy chép lại nếu cần).',
    [
      { nhan: da_xoa ? 'Đóng gói này' : 'Tải lại bản mới', loai: 'chinh', xuLy: () => void moGoi(id, true) },
      { nhan: 'Để sau' },
    ],
    () => (conflictDialog = undefined),
  )
}

/** False when the person wants to stay with what could not be saved. */
export async function roiGoi() {
  if (await luuGoi()) return true
  const leaves = await ask({
    title: 'Gói đang mở chưa lưu được',
    text: `Phần vừa sửa ở gói “${S.goi?.ten_goi || '(chưa đặt tên)'}” chưa lưu. Rời gói này thì phần đó mất.`,
    yes: 'Bỏ phần chưa lưu',
    no: 'Ở lại gói này',
    danger: true,
  })
  if (leaves) conflictDialog?.close()
  return leaves
}

let asked = 0

/** `anew`: the stored package takes the place of what was typed here. */
export async function moGoi(id: string, anew = false) {
  const request = ++asked
  if (!anew && !(await roiGoi())) return
  let stored: Goi | undefined
  try {
    const [found] = await Promise.all([getDocFromServer(doc(db, C_GOI, id)), coChiMuc()])
    stored = found.data() as Goi | undefined
  } catch (error) {
    console.error(error)
    return toast(`Không mở được gói: ${reasonOf(error)}`, 'loi')
  }
  if (request !== asked) return // another one was chosen meanwhile
  if (!stored || stored.da_xoa) return khongCon(id, anew)
  // Somebody may have typed on while it was read.
  if (!anew && openGoi.unsaved && !(await roiGoi())) return
  openGoi.open(id, duTruong(stored, goiMoi(S.cauHinh)), stored._ver ?? 0)
  Object.assign(S, { xem: '', buocXem: null, moNhom: null, lyDoTuAi: false, lyDoCu: [] })
  redraw()
  scrollTo(0, 0)
}

/** Deleted elsewhere: what is typed into it would be seen by nobody. `anew`: it was given up for the stored one. */
function khongCon(id: string, anew: boolean) {
  toast('Không tìm thấy gói', 'loi')
  S.dsGoi = S.dsGoi.filter((one) => one.id !== id)
  if (anew && openGoi.id === id) dongGoi()
  redraw()
}

/** Before a document is made of it: the open package as it is stored now, with what was typed here. */
export async function goiMoiNhat(): Promise<Goi> {
  await luuGoi()
  if (openGoi.state === 'conflict') throw new Error('gói vừa được sửa ở nơi khác — tải lại bản mới trước')
  const { id } = openGoi
  const stored = (await getDocFromServer(doc(db, C_GOI, id))).data() as Goi | undefined
  if (stored?.da_xoa) throw new Error('gói đã bị xoá ở nơi khác')
  const version = stored?._ver ?? 0
  if (stored && id === openGoi.id && !openGoi.unsaved && version > openGoi.version) {
    openGoi.open(id, duTruong(stored, goiMoi(S.cauHinh)), version)
    redraw()
  }
  return S.goi!
}

// What is typed into an older version could not be stored.
whenBack(async () => {
  await taiGoiMoiSua().catch(console.error)
  if (openGoi.id) await goiMoiNhat().catch(console.error)
  redraw()
})

export function dongGoi() {
  openGoi.close()
  redraw()
}

export function xoaGoi() {
  const pack = S.goi
  if (!pack) return
  if (pack.thanh_toan?.xong && !pack.tap) return toast('Gói đã thanh toán xong: phải giữ lại hồ sơ.', 'loi')
  hop(
    'Xoá gói thầu?',
    `Gói ${pack.ten_goi || '(chưa đặt tên)'} sẽ bị ẩn khỏi danh sách. Dữ liệu vẫn giữ trong hệ thống (khôi phục được khi cần).`,
    [{ nhan: 'Xoá', loai: 'do', xuLy: () => void hide(pack) }, { nhan: 'Huỷ' }],
  )
}

async function hide(pack: Goi) {
  pack.da_xoa = true
  henLuu()
  if (!(await luuGoi())) {
    delete pack.da_xoa // else the next change would delete it after all
    return
  }
  if (S.goi === pack) dongGoi()
  await taiGoiMoiSua().catch((error: unknown) => toast(`Lỗi tải dữ liệu: ${reasonOf(error)}`, 'loi'))
  redraw()
}

on('click', '[data-goi]', ({ dataset }) => moGoi(dataset.goi!))
on('click', '#btnXoaGoi', xoaGoi)
