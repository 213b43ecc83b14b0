// The four lists behind the personnel records, what they say together about a person, and how a record is written whose
// id is known before it exists.
import type { Choice } from '#components/choices'
import type { Dialog } from '#components/dialog'
import { nameOfPerson, employeeNumber } from '#records/personnel'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import {
  type Assessment,
  LAB_ASSESSMENTS,
  LAB_PROFILES,
  LAB_REQUIREMENTS,
  LAB_TRAININGS,
  type LabProfile,
  type PositionRequirements,
  type Training,
} from '#records/laboratory-people'
import type { RegisterRecord } from '#records/laboratory-registers'
import { seededPositions } from '#chatluong/people/core/competence'
import { positionLabel } from '#chatluong/frame/core/levels'
import { isPresent } from '#chatluong/frame/organisation'
import { personnelList, staffAssignments } from '#chatluong/frame/page'
import { type RecordBook, recordBook, type Stored } from '#chatluong/register-frame/register-book'
import { currentAssignment } from '#chatluong/frame/rights'
import { db, doc, runTransaction, serverTimestamp, Timestamp } from '#utils/db'
import { thisYear } from '#utils/dates'
import { changedFields } from '#utils/together/merged-members'
import { merge } from '#utils/together/merge'

const serverTimes = { serverTimes: true }
export const profiles = recordBook<LabProfile>(LAB_PROFILES, serverTimes)
export const requirements = recordBook<PositionRequirements>(LAB_REQUIREMENTS, {
  ...serverTimes,
  order: (a, b) => (a.order || 0) - (b.order || 0),
  merge: { requirements: (before, mine, stored) => merge({ shown: before ?? mine, mine, stored }) },
})
export const trainings = recordBook<Training>(LAB_TRAININGS, {
  ...serverTimes,
  merge: {
    danhGiaHieuQua: (before, mine, stored) => mine && { ...mine, ...stored, ...changedFields(mine, before ?? {}) },
  },
})
export const assessments = recordBook<Assessment>(LAB_ASSESSMENTS, serverTimes)

export const myId = () => me.id || null
/** Profiles and trainings. */
export const mayKeepPeople = () => me.may('laboratory.canManageHR') || me.may('laboratory.canInput')

/** What a dialog's main button does: a failure is told, and the dialog stays with what was typed. */
export const orTell = (work: (dialog: Dialog) => unknown) => async (dialog: Dialog) => {
  try {
    return await work(dialog)
  } catch (error) {
    dialog.problem = `Lỗi: ${reasonOf(error)}`
    showToast(dialog.problem, 'error')
    redraw()
    return false
  }
}

/** Writes the requirements of all positions that have none; answers how many. */
async function seedCompetenceRequirements() {
  const updatedBy = myId()
  return runTransaction(db, async (transaction) => {
    const places = seededPositions.map(({ positionKey }) => doc(db, LAB_REQUIREMENTS, positionKey))
    const stored = await Promise.all(places.map((place) => transaction.get(place)))
    stored.forEach((one, at) => {
      if (!one.exists())
        transaction.set(places[at]!, { ...seededPositions[at], updatedAt: serverTimestamp(), updatedBy })
    })
    return stored.filter((one) => !one.exists()).length
  })
}

/** The form begins with what each position usually asks for, once the server says that it is empty. */
export async function loadCompetenceRequirements(): Promise<boolean> {
  if (!(await requirements.load())) return false
  if (requirements.rows.length || !me.writes) return true
  let written = 0
  try {
    written = await seedCompetenceRequirements()
  } catch (error) {
    console.warn('[seedCompetenceRequirements]', error)
    return true
  }
  await requirements.load()
  if (written) showToast('Đã khởi tạo Phụ lục 4 (Yêu cầu năng lực 10 chức danh)', 'success')
  return true
}

/** Each keeps the device's copy when it fails. Answers whether all were read. */
export const loadAll = async () =>
  (await Promise.all([profiles.load(), loadCompetenceRequirements(), trainings.load(), assessments.load()])).every(
    Boolean,
  )
/** What stands about a person comes from several lists. */
export const allBooks = {
  get problem() {
    return profiles.problem || trainings.problem || assessments.problem
  },
  rows: profiles.rows,
  load: loadAll,
}

// ---- about a person

export type Person = (typeof personnelList)[number]
/**
 * By the account's id; older assignments hold the e-mail or the user name. Who has left the laboratory is still known by
 * the profile.
 */
export function findPerson(userId: string): Person | undefined {
  const found =
    personnelList.find(({ id }) => id === userId) ??
    personnelList.find(({ email }) => !!email && [email, email.split('@')[0]].includes(userId))
  const { hoTen, employeeCode } = profileOf(userId) ?? {}
  return found ?? (hoTen ? { id: userId, hoTen, employeeCode } : undefined)
}
/** Not of who has left, or stays away for a time: nothing of the procedure waits for him then. */
export const worksHere = (userId: string) => {
  const person = findPerson(userId)
  return !person || isPresent(person)
}
/** Everybody in the list, with the employee code behind the name. */
export const codedPeople = (): Choice[] =>
  personnelList.map((one) => ({
    value: one.id,
    label: employeeNumber(one) ? `${nameOfPerson(one)} (${employeeNumber(one)})` : nameOfPerson(one),
  }))
export const profileOf = (userId: string) => profiles.byId(userId) ?? profiles.rows.find((one) => one.userId === userId)
/** The position in a person's profile. */
export const positionOf = (userId: string) => positionLabel(profileOf(userId)?.chucDanhHienTai)

/** Who is assessed: a signed form keeps what it said of him. */
export function assessedAs({ userId, status, hoTen, chucDanh }: Partial<Assessment>) {
  const signed = status === 'signed' ? { hoTen, chucDanh } : {}
  return {
    name: signed.hoTen || nameOfPerson(findPerson(userId ?? '')),
    position: signed.chucDanh || positionOf(userId ?? ''),
  }
}

/** How far a person has come in the five steps of the personnel procedure. */
export function computeProfileStatus(userId: string) {
  const profile = profileOf(userId)
  const { permissions = {} } = currentAssignment(staffAssignments, (one) => one.userId === userId) ?? {}
  const year = thisYear()
  return {
    hoSo: !!profile && (profile.status || 'draft') !== 'draft',
    daoTao: trainings.rows.some((one) => one.userId === userId && one.type === 'completed'),
    phanCong: !!currentAssignment(staffAssignments, (one) => one.userId === userId),
    phanQuyen: [permissions.canInput, permissions.canEdit, permissions.canApprove].includes(true),
    danhGia: assessments.rows.some((one) => one.userId === userId && +one.nam === year && one.status === 'signed'),
  }
}

// ---- writing

/**
 * Writes a record under its own id, by what is stored at that moment: `decide` gets that, answers the fields to write,
 * and throws to refuse. A step that was confirmed meanwhile stays.
 */
export async function writeAt<Row extends RegisterRecord>(
  { name, rows, byId }: RecordBook<Row>,
  id: string,
  decide: (stored: Row | undefined) => Partial<Row>,
): Promise<{ entry: Stored<Row>; isNew: boolean }> {
  const place = doc(db, name, id)
  const { isNew, ...now } = await runTransaction(db, async (transaction) => {
    const stored = (await transaction.get(place)).data() as Row | undefined
    const { buocTiep: _ticks, id: _id, ...fields } = decide(stored)
    const updatedAt = serverTimestamp()
    if (stored) transaction.update(place, { ...fields, updatedAt } as object)
    else transaction.set(place, { ...fields, createdAt: updatedAt, updatedAt })
    return { isNew: !stored, whole: { ...stored, ...fields } }
  })
  const time = Timestamp.now()
  const whole = { ...now.whole, ...(isNew && { createdAt: time }), updatedAt: time, id } as unknown as Stored<Row>
  const known = byId(id)
  const entry = known ? Object.assign(known, whole) : whole
  if (!known) rows.push(entry)
  redraw()
  return { entry, isNew }
}
