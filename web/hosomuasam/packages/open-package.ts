// Opens, saves and deletes a package. What was typed stays until it is stored, or until the person gives it up.
import { ask, type Dialog } from '#components/dialog'
import { whenPageReturns } from '#utils/lists/coming-back'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast, takeBackMessages } from '#components/toast'
import { chiMucCuaGoi, withAllFields, goiMoi } from '#hosomuasam/core/package'
import { on } from '#hosomuasam/events'
import { showDialog } from '#hosomuasam/messages'
import { henLuu, luuGoi, packageDraft, page } from '#hosomuasam/page'
import { C_GOI, type ProcurementPackage } from '#records/procurement'
import { thisMoment, today } from '#utils/dates'
import { db, doc, getDocFromServer, serverTimestamp } from '#utils/db'
import { NewerVersion } from '#hosomuasam/versioned-save'
import { lastChangedFirst, loadIndex, loadLatestChanges } from './lists'

const texts = {
  saved: '✓ Đã lưu',
  waiting: 'Chưa lưu…',
  saving: 'Đang lưu…',
  conflict: '⚠ Chưa lưu — xung đột',
  failed: '⚠ Lỗi lưu',
}
export const saveStatus = () => ({
  text: texts[packageDraft.state],
  look: { saved: 'text-success', waiting: '', saving: '', conflict: 'text-danger', failed: 'text-danger' }[
    packageDraft.state
  ],
})

const notSaved = ['Không lưu được', 'Còn một phần không lưu được'] as const

packageDraft.events = {
  stamps: () => ({ sua_luc: serverTimestamp(), sua_boi: me.id, sua_boi_ten: me.name }),
  state: redraw,
  saved(id, stored) {
    if (id === packageDraft.id) for (const text of notSaved) takeBackMessages(`${text}:`)
    const row = { ...stored, id, sua_luc: thisMoment() }
    page.packages = lastChangedFirst([...page.packages.filter((one) => one.id !== id), ...(row.da_xoa ? [] : [row])])
    if (!row.tap)
      page.packageIndex = [...page.packageIndex.filter((one) => one.id !== id), { ...chiMucCuaGoi(row, today()), id }]
    redraw()
    // A colleague may be about to pay the same invoice.
    if (row.hoa_don?.so) loadIndex(0).then(redraw, console.error)
  },
  failed(error, id, rest) {
    const conflict = error instanceof NewerVersion
    if (id !== packageDraft.id)
      showToast(`Không lưu được gói trước: ${conflict ? 'vừa bị sửa ở nơi khác' : reasonOf(error)}`, 'error')
    else if (conflict) tellConflict(id, error.stored as Partial<ProcurementPackage> | undefined)
    else showToast(`${notSaved[rest ? 1 : 0]}: ${reasonOf(error)}`, 'error')
  },
}

let conflictDialog: Dialog | undefined

function tellConflict(id: string, stored: Partial<ProcurementPackage> = {}) {
  if (conflictDialog) return // it is still to be answered
  const writer = stored.sua_boi_ten || stored.sua_boi || '?'
  const { da_xoa } = stored
  conflictDialog = showDialog(
    `Gói này vừa ${da_xoa ? 'bị xoá' : 'được sửa'} ở nơi khác`,
    da_xoa
      ? `${writer} đã xoá gói trong lúc bạn đang sửa, nên thay đổi của bạn không lưu được. Hãy chép lại phần cần giữ.`
      : `${writer} đã lưu bản mới hơn trong lúc bạn đang sửa. Để không ghi đè mất phần của họ, app chưa lưu thay đổi của bạn. ` +
          'Bấm Tải lại để lấy bản mới nhất (phần bạn vừa gõ sẽ mất — hãy chép lại nếu cần).',
    [
      { label: da_xoa ? 'Đóng gói này' : 'Tải lại bản mới', look: 'main', run: () => void moGoi(id, true) },
      { label: 'Để sau' },
    ],
    () => (conflictDialog = undefined),
  )
}

/** False when the person wants to stay with what could not be saved. */
export async function leavePackage() {
  if (await luuGoi()) return true
  const leaves = await ask({
    title: 'Gói đang mở chưa lưu được',
    text: `Phần vừa sửa ở gói “${page.package?.ten_goi || '(chưa đặt tên)'}” chưa lưu. Rời gói này thì phần đó mất.`,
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
  if (!anew && !(await leavePackage())) return
  let stored: ProcurementPackage | undefined
  try {
    const [found] = await Promise.all([getDocFromServer(doc(db, C_GOI, id)), loadIndex()])
    stored = found.data() as ProcurementPackage | undefined
  } catch (error) {
    console.error(error)
    return showToast(`Không mở được gói: ${reasonOf(error)}`, 'error')
  }
  if (request !== asked) return // another one was chosen meanwhile
  if (!stored || stored.da_xoa) return khongCon(id, anew)
  // Somebody may have typed on while it was read.
  if (!anew && packageDraft.unsaved && !(await leavePackage())) return
  packageDraft.open(id, withAllFields(stored, goiMoi(page.settings)), stored._ver ?? 0)
  Object.assign(page, { pane: '', chosenStep: null, openGroups: null, isReasonFromAi: false, formerReasons: [] })
  redraw()
  scrollTo(0, 0)
}

/** Deleted elsewhere: what is typed into it would be seen by nobody. `anew`: it was given up for the stored one. */
function khongCon(id: string, anew: boolean) {
  showToast('Không tìm thấy gói', 'error')
  page.packages = page.packages.filter((one) => one.id !== id)
  if (anew && packageDraft.id === id) closePackage()
  redraw()
}

/** Before a document is made of it: the open package as it is stored now, with what was typed here. */
export async function latestPackage(): Promise<ProcurementPackage> {
  await luuGoi()
  if (packageDraft.state === 'conflict') throw new Error('gói vừa được sửa ở nơi khác — tải lại bản mới trước')
  const { id } = packageDraft
  const stored = (await getDocFromServer(doc(db, C_GOI, id))).data() as ProcurementPackage | undefined
  if (stored?.da_xoa) throw new Error('gói đã bị xoá ở nơi khác')
  const version = stored?._ver ?? 0
  if (stored && id === packageDraft.id && !packageDraft.unsaved && version > packageDraft.version) {
    packageDraft.open(id, withAllFields(stored, goiMoi(page.settings)), version)
    redraw()
  }
  return page.package!
}

// What is typed into an older version could not be stored.
whenPageReturns(async () => {
  await loadLatestChanges().catch(console.error)
  if (packageDraft.id) await latestPackage().catch(console.error)
  redraw()
})

export function closePackage() {
  packageDraft.close()
  redraw()
}

export function xoaGoi() {
  const pack = page.package
  if (!pack) return
  if (pack.thanh_toan?.xong && !pack.tap) return showToast('Gói đã thanh toán xong: phải giữ lại hồ sơ.', 'error')
  showDialog(
    'Xoá gói thầu?',
    `Gói ${pack.ten_goi || '(chưa đặt tên)'} sẽ bị ẩn khỏi danh sách. Dữ liệu vẫn giữ trong hệ thống (khôi phục được khi cần).`,
    [{ label: 'Xoá', look: 'danger', run: () => void hide(pack) }, { label: 'Huỷ' }],
  )
}

async function hide(pack: ProcurementPackage) {
  pack.da_xoa = true
  henLuu()
  if (!(await luuGoi())) {
    delete pack.da_xoa // else the next change would delete it after all
    return
  }
  if (page.package === pack) closePackage()
  await loadLatestChanges().catch((error: unknown) => showToast(`Lỗi tải dữ liệu: ${reasonOf(error)}`, 'error'))
  redraw()
}

on('click', '[data-goi]', ({ dataset }) => moGoi(dataset.goi!))
on('click', '#btnXoaGoi', xoaGoi)
