// Who supervises: the company's people, the group with its leader, and who enters which block.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { ask } from '#components/dialog'
import { type Person, personPicker } from '#components/fields/person-picker'
import { redraw, typed } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import {
  type Department,
  DEPARTMENTS,
  type Position,
  POSITIONS,
  nameOfDepartment,
  nameOfPosition,
} from '#records/departments'
import { canAct, isEmployed, type Personnel, PERSONNEL, nameOfPerson, employeeNumber } from '#records/personnel'
import { type MinutesMember, type MinutesRole, SUPERVISION_MINUTES } from '#records/supervision-minutes'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { db, doc, FieldPath, runTransaction, serverTimestamp, updateDoc } from '#utils/db'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { byText, unaccented, matchesQuery } from '#utils/text'
import { BB_KHOI } from './core/blocks'
import {
  bbKyKey,
  bbTenVai,
  bbVaiMa,
  FROZEN_TEXT,
  mayArrange,
  mayPassOver,
  membership,
  type Minutes,
  type SigningRow,
} from './core/rights'
import { bbLoad, currentMinutes, entryHere, form, keepTyped } from './minutes'
import { openMinutesDialog } from './modal'
import { sendBlocks } from './saving'

const people: Person[] = []

/** Who works here now; read once. A failed reading is tried again by the next call. */
export async function bbNapNhanSu(): Promise<Person[]> {
  if (people.length) return people
  const none = () => []
  try {
    const [staff, positions, departments] = await Promise.all([
      CatalogCache.list<Personnel & { id: string }>(db, PERSONNEL),
      CatalogCache.list<Position & { id: string }>(db, POSITIONS).catch(none),
      CatalogCache.list<Department & { id: string }>(db, DEPARTMENTS).catch(none),
    ])
    const position = new Map(positions.map((one) => [one.id, nameOfPosition(one)]))
    const department = new Map(departments.map((one) => [one.id, nameOfDepartment(one)]))
    const found = staff
      .filter(isEmployed)
      .map((person) => ({
        uid: person.id,
        cannotAct: !canAct(person),
        ten: nameOfPerson(person),
        ma: employeeNumber(person),
        chucVu:
          position.get(person.position!) ?? (person.position && person.position.length < 25 ? person.position : ''),
        phong: department.get(person.department!) ?? '',
      }))
      .filter((one) => one.ten)
    if (!people.length) people.push(...found.sort(byText((one) => one.ten)))
  } catch (error) {
    console.warn('nhân sự:', error)
  }
  return people
}

let asked = ''
/** Who has left, has no account, or only looks; nobody while the people are being read. */
export function cannotSign(uid: string) {
  if (!people.length && asked !== form.id) {
    asked = form.id
    void bbNapNhanSu().then(redraw)
  }
  return people.length > 0 && (people.find((one) => one.uid === uid)?.cannotAct ?? true)
}

// ---- one person

const pickers = new Map<string, { chosen: string; people: readonly Person[] }>()

/** A list of people of whom one is chosen; its hidden field `ID` + `Sel` holds the account id. */
export function personField(id: string, label: string, chosen = '', departments?: readonly string[], first = '') {
  const picker = pickers.get(id) ?? { chosen, people }
  pickers.set(id, picker)
  return personPicker({
    id,
    label,
    people,
    chosen: picker.chosen,
    acts: true,
    departments,
    department: first,
    choose: (uid) => bbChonNguoi(id, uid),
  })
}
export const bbLocNguoi = redraw
export function bbChonNguoi(id: string, uid: string) {
  pickers.set(id, { people, chosen: uid })
  redraw()
}

// ---- the group

const LEADER = 'bbTT'
const offered: readonly MinutesRole[] = ['tv', 'doi', 'nvdsx']
const MAX_SHOWN = 200

/** By account id, in the order in which they were ticked. */
type Group = Map<string, { ten: string; vai: MinutesRole }>

/** People of a production team sign on its side. */
const usualRole = ({ phong = '', chucVu = '' }: Person): MinutesRole =>
  !/^doi\b/.test(unaccented(phong)) ? 'tv' : unaccented(chucVu) === 'doi truong' ? 'doi' : 'nvdsx'

const isFound = (person: Person) => {
  const department = typed('bbLocPB')
  return matchesQuery(typed('bbTimTV'), person.ten) && (!department || person.phong === department)
}
/** The list follows its search field and its department by itself. */
export const bbLocTV = redraw

/** The minutes are complete once every member has signed: who cannot sign would keep them open for ever. */
function memberList(group: Group) {
  const found = people.filter((one) => isFound(one) && (!one.cannotAct || group.has(one.uid)))
  const listed = found.slice(0, MAX_SHOWN)
  const role = (uid: string, name: string) =>
    html`<select
      class="form-select form-select-sm w-auto mt-1 ms-4"
      aria-label="Vai trò của ${name}"
      @change=${({ target }: Event) => {
        group.get(uid)!.vai = (target as HTMLSelectElement).value as MinutesRole
        redraw()
      }}
    >
      ${choices(
        offered.map((vai) => ({ value: vai, label: bbTenVai(vai) })),
        group.get(uid)!.vai,
      )}
    </select>`
  const row = (person: Person) => {
    const { uid, ten, chucVu, phong } = person
    const about = [chucVu, phong].filter(Boolean).join(' · ')
    return html`<div class="list-group-item py-1" data-ten=${unaccented(ten)} data-phong=${phong ?? ''} data-uid=${uid}>
      <label class="d-flex gap-2">
        <input
          class="form-check-input flex-shrink-0"
          type="checkbox"
          value=${uid}
          .checked=${live(group.has(uid))}
          @change=${({ target }: Event) => {
            if ((target as HTMLInputElement).checked) group.set(uid, { ten, vai: usualRole(person) })
            else group.delete(uid)
            redraw()
          }}
        />
        <span>${ten}${about ? html`<span class="text-secondary"> — ${about}</span>` : nothing}</span>
      </label>
      ${group.has(uid) ? role(uid, ten) : nothing}
    </div>`
  }
  return html`<fieldset class="mt-3">
    <legend class="form-label fs-6">Thành viên và người của đội sản xuất</legend>
    <div class="d-flex gap-2 mb-1">
      <input
        class="form-control"
        type="search"
        id="bbTimTV"
        placeholder="🔍 Gõ tên để tìm nhanh…"
        aria-label="Tìm thành viên theo tên"
        autocomplete="off"
        @input=${bbLocTV}
      />
      <select class="form-select w-auto" id="bbLocPB" aria-label="Phòng ban" style="max-width:45%" @change=${bbLocTV}>
        ${choices(departments(), undefined, 'Mọi phòng ban')}
      </select>
    </div>
    <div class="list-group k-scroll border rounded" style="max-height:16rem" id="bbDsTV">
      ${repeat(listed, ({ uid }) => uid, row)}
      ${
        found.length > MAX_SHOWN
          ? html`<span class="list-group-item text-secondary"
              >… và ${found.length - MAX_SHOWN} người nữa, gõ tên để tìm</span
            >`
          : nothing
      }
      ${
        found.length
          ? nothing
          : html`<span class="list-group-item text-secondary"
              >Không tìm thấy ai khớp — thử xóa bớt chữ hoặc chọn “Mọi phòng ban”.</span
            >`
      }
    </div>
    <div class="form-text" id="bbDemTV" role="status">${found.length} người</div>
    <p class="form-text m-0">
      Đã chọn: ${[...group.values()].map(({ ten }) => ten).join(', ') || 'chưa có ai'}. Người của đội sản xuất ký thay
      mặt đội và ghi ý kiến vào từng mục.
    </p>
  </fieldset>`
}
const departments = () => [...new Set(people.map(({ phong }) => phong ?? ''))].filter(Boolean).sort(byText(String))

/** The leader stands first and signs as such; on the production side he signs a second time. */
function membersOf(leader: MinutesMember, group: Group): MinutesMember[] {
  const others = [...group].map(([uid, { ten, vai }]) => ({ uid, ten, vai }))
  return [{ ...leader, vai: 'tt' }, ...others.filter(({ uid, vai }) => uid !== leader.uid || vai !== 'tv')]
}

/** Before the minutes are on the server, the arrangement goes with what waits for it, or with the first save. */
async function keepArranged() {
  if (entryHere()) await sendBlocks([])
  else keepTyped()
}

const SIGNED_PART = 'Tổ giám sát đã đổi — bấm “🔄 Dựng lại bản PDF” để có đủ ô ký.'

/** Who leads and who belongs to the group. */
export async function bbMoLapTo() {
  if (!mayArrange(form.data, me.id, me.isAdmin))
    return showToast(form.data ? FROZEN_TEXT : 'Chỉ tổ trưởng được lập tổ', 'error')
  if (!(await bbNapNhanSu()).length)
    return showToast('Chưa tải được danh sách nhân sự. Kiểm tra mạng rồi bấm lại.', 'error')
  const minutes = currentMinutes()
  const { id } = form
  const group: Group = new Map()
  for (const member of minutes.thanhVien ?? []) {
    const vai = bbVaiMa(member, minutes as Minutes)
    // Under another leader he stays a member, unless he has left.
    if (vai !== 'tt') group.set(member.uid, { ten: member.ten, vai })
    else if (!cannotSign(member.uid)) group.set(member.uid, { ten: member.ten, vai: 'tv' })
  }
  bbChonNguoi(LEADER, minutes.toTruongUid || me.id)
  openMinutesDialog(
    'Lập tổ giám sát',
    () => html`${personField(LEADER, 'Tổ trưởng')} ${memberList(group)}`,
    async () => {
      const uid = pickers.get(LEADER)!.chosen
      const name = people.find((one) => one.uid === uid)?.ten ?? (uid === me.id ? me.name : '')
      if (!name) {
        showToast('Chọn tổ trưởng', 'error')
        return false
      }
      const fields = { toTruongUid: uid, toTruongTen: name, ...membership(membersOf({ uid, ten: name }, group)) }
      const at = id || form.id // made meanwhile
      if (at) {
        const ref = doc(db, SUPERVISION_MINUTES, at)
        await runTransaction(db, async (transaction) => {
          const stored = (await transaction.get(ref)).data() as Minutes
          if (!stored || !mayArrange(stored, me.id, me.isAdmin))
            throw new Error(stored ? FROZEN_TEXT : 'Biên bản không còn')
          transaction.update(ref, { ...fields, updatedAt: serverTimestamp(), updatedBy: me.id })
        })
        if (form.id === at) Object.assign(form.data!, fields)
        if (minutes.pdfUrl) showToast(SIGNED_PART, 'info')
      } else {
        Object.assign(form.arranged, fields)
        await keepArranged()
      }
      showToast(at ? 'Đã lập tổ giám sát' : 'Đã lập tổ giám sát, sẽ lưu cùng mục đầu tiên', 'success')
      redraw()
      return true
    },
  )
}

/** The file that others have signed stays as it is, with an empty box. */
export async function passOver({ kyKey, ten }: SigningRow) {
  const ref = doc(db, SUPERVISION_MINUTES, form.id)
  const text = `${ten} không ký được nữa. Chữ ký của những người khác được giữ nguyên, ô ký của ${ten} để trống.`
  if (!(await ask({ title: 'Không chờ chữ ký này?', text, yes: 'Không chờ nữa' }))) return
  try {
    await runTransaction(db, async (transaction) => {
      const stored = (await transaction.get(ref)).data() as Minutes
      if (!mayPassOver(stored, me.id, me.isAdmin)) throw new Error('Biên bản không còn ở bước ký')
      const thanhVien = stored!.thanhVien!.map((member) =>
        bbKyKey(member.uid, bbVaiMa(member, stored)) === kyKey ? { ...member, khongKy: true } : member,
      )
      transaction.update(ref, { thanhVien, updatedAt: serverTimestamp(), updatedBy: me.id })
    })
  } catch (error) {
    showToast(`Chưa lưu được: ${reasonOf(error)}`, 'error')
  }
  await bbLoad()
}

// ---- who enters a block

export function bbGiao(block: string) {
  const minutes = currentMinutes()
  const names = new Map(
    (minutes.thanhVien ?? [])
      .filter((member) => ['tt', 'tv'].includes(bbVaiMa(member, minutes as Minutes)))
      .map(({ uid, ten }) => [uid, ten]),
  )
  if (!names.size) return showToast('Lập tổ giám sát trước đã', 'error')
  const options = [...names].map(([value, label]) => ({ value, label }))
  let uid = minutes.phanCong?.[block] ?? ''
  openMinutesDialog(
    `Giao mục "${BB_KHOI[block]?.[0] ?? block}"`,
    () =>
      selectField(
        'bbGiaoCho',
        'Người nhập mục này',
        choices(options, uid, '— tổ trưởng tự nhập —'),
        (value) => (uid = value),
      ),
    async () => {
      if (form.id)
        await updateDoc(
          doc(db, SUPERVISION_MINUTES, form.id),
          new FieldPath('phanCong', block),
          uid,
          'updatedAt',
          serverTimestamp(),
          'updatedBy',
          me.id,
        )
      ;(currentMinutes().phanCong ??= {})[block] = uid
      if (!form.id) await keepArranged()
      redraw()
    },
  )
}
