// Profiles, sign-in accounts and vehicles of the drivers.
import { signInWithEmailAndPassword, signOut, updatePassword } from 'firebase/auth'
import type { Row } from '#nhansu/core/people'
import { NhansuPerms } from '#nhansu/permissions'
import { type Driver, DRIVERS, type Vehicle, VEHICLES } from '#records/drivers'
import { CatalogCache } from '#utils/lists/catalog-cache'
import {
  collection,
  db,
  deleteField,
  doc,
  getDocsFromServer,
  runTransaction,
  serverTimestamp,
  setDoc,
  type WriteBatch,
  writeBatch,
} from '#utils/db'
import { callFunction } from '#utils/server/functions'
import { merge } from '#utils/together/merge'
import { byText } from '#utils/text'
import { codeOf, otherDriver } from './core/fleet'

export const LEAST = 6

export const drivers: Driver[] = []
/** The company's own vehicles in use. */
export const vehicles: Row<Vehicle>[] = []

export const vehicleCode = ({ vehicleNo, id }: Row<Vehicle>) => codeOf(vehicleNo || id)
export const vehicleOf = (code: string) => vehicles.find((one) => vehicleCode(one) === codeOf(code))
export const vehicleLabel = (code: string) => {
  const name = vehicleOf(code)?.vehicleName
  return name && name !== code ? `${code} · ${name}` : code
}

export async function loadVehicles(fresh = false) {
  const all = fresh
    ? (await getDocsFromServer(collection(db, VEHICLES))).docs.map((one) => ({
        ...(one.data() as Vehicle),
        id: one.id,
      }))
    : await CatalogCache.list<Vehicle>(db, VEHICLES)
  const own = all.filter(({ vehicleType, active }) => (vehicleType || 'company') === 'company' && active !== false)
  vehicles.splice(0, vehicles.length, ...own.sort(byText(vehicleCode)))
}

export async function loadDrivers() {
  const { docs } = await getDocsFromServer(collection(db, DRIVERS))
  const all = docs.map((one) => ({ ...(one.data() as Driver), email: one.id }))
  drivers.splice(0, drivers.length, ...all.sort(byText(({ hoTen, email }) => hoTen || email)))
}

/** As the server has them now: a colleague's new driver may have the same name, and two would share one account. */
export async function usedAddresses() {
  await loadDrivers()
  return new Set(drivers.map(({ email }) => email.toLowerCase()))
}

const codeOfError = (error: unknown) => (error as { code?: string }).code ?? ''
const words: Record<string, string> = {
  'auth/wrong-password': 'sai mật khẩu hiện tại',
  'auth/invalid-credential': 'sai mật khẩu hiện tại',
  'auth/invalid-login-credentials': 'sai mật khẩu hiện tại',
  'auth/user-not-found': 'không có tài khoản',
  'auth/weak-password': 'mật khẩu quá yếu',
  'auth/password-does-not-meet-requirements': 'mật khẩu này đã dùng rồi',
  'auth/invalid-email': 'email không hợp lệ',
  'auth/user-disabled': 'tài khoản đã khóa',
  'auth/too-many-requests': 'thử quá nhiều lần, chờ ít phút',
  'auth/network-request-failed': 'mất mạng',
  'permission-denied': 'không có quyền',
}
export const shortError = (error: unknown) => words[codeOfError(error)] ?? (error as Error).message

/** Vehicles that are not his any more go to who shares them, or to nobody: others read there who signs. */
function handOver(batch: Pick<WriteBatch, 'set' | 'update'>, { email, hoTen = '' }: Driver, codes: readonly string[]) {
  for (const code of codes) {
    const vehicle = vehicleOf(code)
    if (vehicle)
      batch.set(
        doc(db, VEHICLES, vehicle.id),
        { driverEmail: email, driverName: hoTen, updatedAt: serverTimestamp() },
        { merge: true },
      )
  }
  for (const vehicle of vehicles) {
    if (vehicle.driverEmail !== email || codes.map(codeOf).includes(vehicleCode(vehicle))) continue
    const next = otherDriver(vehicleCode(vehicle), email, drivers)
    batch.update(doc(db, VEHICLES, vehicle.id), {
      driverEmail: next?.email ?? deleteField(),
      driverName: next?.hoTen ?? deleteField(),
      updatedAt: serverTimestamp(),
    })
  }
}

export const saveDriver = (driver: Driver) => {
  const at = serverTimestamp()
  return setDoc(
    doc(db, DRIVERS, driver.email),
    { ...driver, active: true, updatedAt: at, createdAt: at },
    { merge: true },
  )
}

/** Of his vehicles those that another driver signs for by now: the fleet sheet may have given them to him since. */
export const heldByOthers = ({ email, vehicles: codes = [] }: Driver) =>
  codes.flatMap((code) => {
    const signer = vehicleOf(code)?.driverEmail
    const other = signer !== email && drivers.find((one) => one.email === signer && one.authCreated)
    return other && other.vehicles?.some((one) => codeOf(one) === codeOf(code)) ? { code, other } : []
  })

/** Account, profile and the vehicles that are nobody else's. */
export async function grantAccount(driver: Driver, password: string) {
  const made = await callFunction<{ existed: boolean }>('gnxCapTaiKhoan', { email: driver.email, password })
  const batch = writeBatch(db)
  const others = heldByOthers(driver).map(({ code }) => code)
  handOver(
    batch,
    driver,
    (driver.vehicles ?? []).filter((code) => !others.includes(code)),
  )
  await batch.commit()
  driver.authCreated = true
  return made
}

/** A colleague may have given him another one since the list was read. */
export async function saveVehiclesOf(driver: Driver, codes: string[]) {
  const place = doc(db, DRIVERS, driver.email)
  driver.vehicles = await runTransaction(db, async (transaction) => {
    const stored = ((await transaction.get(place)).data() as Driver | undefined)?.vehicles ?? []
    const given = merge({ shown: driver.vehicles ?? [], mine: codes, stored })
    transaction.set(place, { vehicles: given, updatedAt: serverTimestamp() }, { merge: true })
    // What he had before, and another signs for now, stays with his substitute.
    const others = heldByOthers(driver).map(({ code }) => code)
    if (driver.authCreated)
      handOver(
        transaction as unknown as WriteBatch,
        driver,
        given.filter((code) => !others.includes(code)),
      )
    return given
  })
}

/** A code without a vehicle makes one; a plate replaces the stored one. */
export async function saveVehicle(code: string, plate: string) {
  const known = vehicleOf(code)
  const updatedAt = serverTimestamp()
  if (!known)
    await setDoc(doc(collection(db, VEHICLES)), {
      vehicleNo: code,
      vehicleName: plate,
      vehicleType: 'company',
      active: true,
      createdAt: updatedAt,
      updatedAt,
    })
  else if (plate && plate !== known.vehicleName)
    await setDoc(doc(db, VEHICLES, known.id), { vehicleName: plate, updatedAt }, { merge: true })
}

export async function changePassword(email: string, before: string, next: string) {
  const second = NhansuPerms.getSecondaryAuth()
  const { user } = await signInWithEmailAndPassword(second, email, before)
  try {
    await updatePassword(user, next)
  } finally {
    await signOut(second).catch(console.warn)
  }
}
