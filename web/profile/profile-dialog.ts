// One's own profile: what the company keeps, to read; what everybody keeps up to date about themselves, to change.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices, suggestions } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { type Dialog, openDialog } from '#components/dialog'
import { drawNow, redraw } from '#components/screens'
import { bounds } from '#components/forms/stands'
import { showToast } from '#components/toast'
import { unlessTyped } from '#components/fields/unless-typed'
import { PERSONNEL, type PersonnelPrivate, nameOfPerson, employeeNumber } from '#records/personnel'
import { PERSONNEL_FIELDS } from '#records/personnel-fields'
import { PROFILE_CHANGES } from '#records/profile-changes'
import { chooseFiles, removeFile } from '#utils/offline/attachments'
import { dayOf } from '#utils/dates'
import { collection, doc, getDoc, serverTimestamp, writeBatch } from '#utils/db'
import { shrinkPicture } from '#utils/offline/evidence'
import { getDownloadURL, ref, storage, uploadBytes } from '#utils/server/files'
import { modules } from '#utils/modules'
import { avatar, changeEntry, type Me, placeName, type ProfileHost } from './person'
import { type Edited, profileChanges, type Typed } from './profile-changes'

const roles: Record<string, string> = {
  admin: 'Quản trị viên',
  auditor: 'Giám sát (chỉ xem)',
  vpp: 'Văn phòng phẩm',
  user: 'Nhân viên',
}
const genders = [
  { value: 'male', label: 'Nam' },
  { value: 'female', label: 'Nữ' },
]
const maritalStates = ['Độc thân', 'Đã kết hôn', 'Ly hôn', 'Góa']
const relations = ['Vợ', 'Chồng', 'Cha', 'Mẹ', 'Con', 'Anh', 'Chị', 'Em']

/** The editable fields, by element id. */
const fields = {
  uprofilePhone: 'phone',
  uprofilePersonalEmail: 'personalEmail',
  uprofileDob: 'dateOfBirth',
  uprofileGender: 'gender',
  uprofileMarital: 'maritalStatus',
  uprofilePlaceOfBirth: 'placeOfBirth',
  uprofileEthnicity: 'ethnicity',
  uprofileReligion: 'religion',
  uprofilePermAddr: 'permanentAddress',
  uprofileCurAddr: 'currentAddress',
  uprofileEmName: 'emergencyName',
  uprofileEmRelation: 'emergencyRelation',
  uprofileEmPhone: 'emergencyPhone',
} as const satisfies Record<string, keyof Typed>

const problems: [id: string, wrong: (text: string) => boolean, message: string][] = [
  ['uprofilePhone', isNoPhone, 'Số điện thoại chưa đúng'],
  ['uprofileEmPhone', isNoPhone, 'Số điện thoại chưa đúng'],
  ['uprofilePersonalEmail', (text) => !/^\S+@\S+\.\S+$/.test(text), 'Địa chỉ email chưa đúng'],
  ['uprofileCccd', (text) => text.replace(/\D/g, '').length !== 12, 'Số căn cước gồm 12 chữ số'],
]

function isNoPhone(text: string) {
  const digits = text.replace(/[\s.()-]/g, '')
  return !/^\+?\d{8,15}$/.test(digits)
}

export function openProfile(me: Me, host: ProfileHost) {
  const { db } = host
  const watching = !!modules.__RO_ACTIVE__
  /** Partners' people and accounts without a record: the company keeps nothing about them here. */
  let foreign = false
  let readOnly = watching
  const before: Record<string, string> = {
    uprofilePhone: me.phone ?? '',
    uprofilePersonalEmail: me.personalEmail ?? '',
    uprofileDob: dayOf(me.dateOfBirth),
    uprofileGender: me.gender ?? '',
    uprofileMarital: me.maritalStatus ?? '',
    uprofilePlaceOfBirth: me.placeOfBirth ?? '',
    uprofileEthnicity: me.ethnicity ?? '',
    uprofileReligion: me.religion ?? '',
    uprofilePermAddr: me.permanentAddress ?? '',
    uprofileCurAddr: me.currentAddress ?? '',
    uprofileEmName: me.emergencyContact?.name ?? '',
    uprofileEmRelation: me.emergencyContact?.relation ?? '',
    uprofileEmPhone: me.emergencyContact?.phone ?? '',
    uprofileCccd: '',
  }
  let wrong = new Map<string, string>()
  let picture: { file: Blob; url: string } | undefined
  let unread = false
  const places = { department: '…', position: '…', team: '…' }

  const valueOf = (id: string) => (document.getElementById(id) as HTMLInputElement | null)?.value.trim() ?? before[id]!

  async function choosePicture() {
    const [file] = await chooseFiles('image/*')
    if (!file) return
    if (!file.type.startsWith('image/')) return showToast('Chọn file ảnh (JPG/PNG)', 'error')
    try {
      const small = await shrinkPicture(file, { longest: 256, quality: 0.85 })
      if (picture) URL.revokeObjectURL(picture.url)
      picture = { file: small, url: URL.createObjectURL(small) }
      dialog.changed = true
      redraw()
    } catch (error) {
      console.warn('[profile]', error)
      showToast('Không xử lý được ảnh', 'error')
    }
  }

  async function save(dialog: Dialog) {
    const found = problems.filter(([id, isWrong]) => valueOf(id) && valueOf(id) !== before[id] && isWrong(valueOf(id)))
    wrong = new Map(found.map(([id, , message]) => [id, message]))
    const [first] = found
    if (first) {
      dialog.problem = found.length > 1 ? `Còn ${found.length} chỗ cần sửa` : `✕ ${first[2]}`
      const field = document.getElementById(first[0])
      field?.focus()
      field?.scrollIntoView({ block: 'center' })
      return false
    }
    const typed = Object.fromEntries(
      Object.entries(fields).map(([id, name]) => [name, valueOf(id)]),
    ) as unknown as Typed
    const idCard = valueOf('uprofileCccd')
    const newCard = idCard !== before.uprofileCccd
    const { update, changes } = profileChanges(me, typed)
    if (!changes.length && !newCard && !picture) {
      showToast('Không có gì thay đổi.', 'info')
      return
    }

    const former = me.photoUrl
    if (picture) {
      update.photoUrl = await storePicture(me.id!, picture.file, host)
      changes.push({ field: 'photoUrl', oldValue: former ?? null, newValue: update.photoUrl })
    }
    if (newCard) changes.push({ field: 'cccd', oldValue: '***', newValue: '***' })

    const person = doc(db, PERSONNEL, me.id!)
    const batch = writeBatch(db)
    const stamps = { updatedAt: serverTimestamp(), updatedBy: me.id }
    if (Object.keys(update).length) batch.update(person, { ...update, ...stamps })
    if (newCard) {
      const card = { cccd: idCard.replace(/\D/g, ''), updatedAt: serverTimestamp() }
      batch.set(doc(person, 'private', 'info'), card, { merge: true })
    }
    batch.set(doc(collection(db, PROFILE_CHANGES)), changeEntry(me, changes))
    try {
      await batch.commit()
    } catch (error) {
      void removeFile(update.photoUrl)
      throw error
    }
    if (picture && isOwnPicture(former, me.id!)) void removeFile(former)
    takeOver(me, update)
    host.onUpdated?.()
    dialog.close()
    showToast('Đã lưu hồ sơ cá nhân.', 'success')
  }

  const given = (id: string, label: string, text: string | undefined) =>
    html`<dt ?hidden=${!text}>${label}</dt>
      <dd class="text-break" ?hidden=${!text}><output id=${id}>${text}</output></dd>`

  const field = (id: string, label: string, input: unknown, wide = false) =>
    html`<div class=${wide ? 'col-12' : 'col-12 col-md-6'}>
      <label class="form-label" for=${id}>${label}</label>
      ${input}
      ${wrong.has(id) ? html`<div class="invalid-feedback d-block" role="alert">✕ ${wrong.get(id)}</div>` : nothing}
    </div>`

  interface Input {
    type?: string
    mode?: 'numeric' | 'tel' | 'email'
    complete?: string
    list?: string
  }
  const text = (id: string, label: string, { type = 'text', mode, complete = 'off', list }: Input = {}, wide = false) =>
    field(
      id,
      label,
      html`<input
        class=${wrong.has(id) ? 'form-control is-invalid' : 'form-control'}
        id=${id}
        type=${type}
        inputmode=${mode ?? nothing}
        autocomplete=${complete}
        list=${list ?? nothing}
        ?disabled=${readOnly}
        .value=${unlessTyped(before[id])}
      />`,
      wide,
    )
  const select = (id: string, label: string, options: Parameters<typeof choices>[0]) =>
    field(
      id,
      label,
      html`<select class="form-select" id=${id} ?disabled=${readOnly} .value=${unlessTyped(before[id])}>
        ${choices(options, undefined, 'Chưa chọn')}
      </select>`,
    )
  const heading = (title: string) => html`<h3 class="h6 col-12 mb-0 mt-4">${title}</h3>`
  // Words of older records stay with their person.
  const [marital, sex] = [before.uprofileMarital!, before.uprofileGender!]

  const body = () =>
    html`${
        foreign
          ? html`<p class="alert alert-secondary" role="status">
              Tài khoản này không có trong danh sách nhân sự: thông tin ở đây chỉ để xem.
            </p>`
          : nothing
      }
      <div class="d-flex flex-wrap gap-3 align-items-center mb-3">
        <span id="uprofileAvatarPreview">${avatar(nameOfPerson(me), picture?.url ?? me.photoUrl, '5rem')}</span>
        <div class="flex-fill">
          <strong class="d-block h5 mb-1"><output id="uprofileName">${nameOfPerson(me)}</output></strong>
          ${readOnly ? nothing : button('Đổi ảnh', choosePicture)}
        </div>
      </div>
      <dl class="k-facts">
        ${given('uprofileEmpCode', 'Mã nhân viên', employeeNumber(me))}
        ${given('uprofileUsername', 'Tên đăng nhập', me.username)}
        ${given('uprofileSysEmail', 'Email hệ thống', me.email)} ${given('uprofileDept', 'Đơn vị', places.department)}
        ${given('uprofilePos', 'Chức vụ', places.position)} ${given('uprofileTeam', 'Tổ, đội', places.team)}
        ${given('uprofileRole', 'Vai trò', roles[me._realRole ?? me.role ?? 'user'] ?? me.role)}
      </dl>
      <div class="row g-3 mt-1">
        ${heading('Liên hệ')} ${text('uprofilePhone', 'Điện thoại', { type: 'tel', mode: 'tel', complete: 'tel' })}
        ${text('uprofilePersonalEmail', 'Email cá nhân', { type: 'email', mode: 'email', complete: 'email' })}
        ${text('uprofileCurAddr', 'Chỗ ở hiện tại', {}, true)}
        ${text('uprofilePermAddr', 'Địa chỉ thường trú', {}, true)} ${heading('Cá nhân')}
        ${field('uprofileDob', 'Ngày sinh', dateField({ id: 'uprofileDob', value: before.uprofileDob, disabled: readOnly, ...bounds(PERSONNEL_FIELDS, 'dateOfBirth') }))}
        ${select(
          'uprofileGender',
          'Giới tính',
          !sex || genders.some(({ value }) => value === sex) ? genders : [{ value: sex, label: sex }, ...genders],
        )}
        ${select(
          'uprofileMarital',
          'Tình trạng hôn nhân',
          !marital || maritalStates.includes(marital) ? maritalStates : [marital, ...maritalStates],
        )}
        ${text('uprofilePlaceOfBirth', 'Nơi sinh')} ${text('uprofileEthnicity', 'Dân tộc')}
        ${text('uprofileReligion', 'Tôn giáo')} ${text('uprofileCccd', 'Số căn cước', { mode: 'numeric' })}
        ${
          unread
            ? html`<div class="col-12 form-text mt-1">
                Chưa đọc được số căn cước đã lưu. Để trống thì số đó giữ nguyên.
              </div>`
            : nothing
        }
        ${heading('Người liên hệ khi khẩn cấp')} ${text('uprofileEmName', 'Họ tên')}
        ${text('uprofileEmRelation', 'Quan hệ', { list: 'uprofileRelations' })}
        ${text('uprofileEmPhone', 'Điện thoại người liên hệ', { type: 'tel', mode: 'tel' })}
        <datalist id="uprofileRelations">${suggestions(relations)}</datalist>
      </div>`

  const dialog = openDialog({
    id: 'uprofileModal',
    title: 'Hồ sơ cá nhân',
    size: 'lg',
    body,
    save: watching ? undefined : { label: 'Lưu hồ sơ', run: save, disabled: () => foreign },
    closed: () => picture && URL.revokeObjectURL(picture.url),
  })

  for (const place of ['department', 'position', 'team'] as const)
    void placeName(me, place).then((name) => {
      places[place] = name
      redraw()
    })
  getDoc(doc(db, PERSONNEL, me.id!, 'private', 'info')).then(
    (card) => {
      before.uprofileCccd = (card.data() as PersonnelPrivate | undefined)?.cccd ?? ''
      drawNow()
    },
    (error: unknown) => {
      console.warn('[profile]', error)
      if ((error as { code?: string }).code === 'permission-denied') foreign = readOnly = true
      else unread = true
      redraw()
    },
  )
}

const folder = (uid: string) => `avatars/${uid}/`

/** Pictures that the administration has stored belong to its records. */
const isOwnPicture = (address: string | undefined, uid: string) =>
  !!address && decodeURIComponent(address).includes(`/${folder(uid)}`)

/** Under a new name each time: the former picture must go on showing until the record names the new one. */
async function storePicture(uid: string, file: Blob, { storage: given }: ProfileHost) {
  if (!navigator.onLine) throw new Error('Cần có mạng để gửi ảnh. Những thông tin khác lưu được khi bỏ ảnh mới.')
  const place = ref(given ?? storage, `${folder(uid)}${Date.now()}.jpg`)
  await uploadBytes(place, file, { contentType: 'image/jpeg' })
  return getDownloadURL(place)
}

/** The page's own record of the person follows, with dates as it would read them from a device copy. */
function takeOver(me: Me, update: Edited) {
  const values = Object.entries(update).map(([name, value]) => [
    name,
    value instanceof Date ? value.toISOString() : value,
  ])
  Object.assign(me, Object.fromEntries(values))
}
