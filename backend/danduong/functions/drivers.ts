// What the administration has the server do to the drivers' accounts.
import { deleteField } from '#backend/documents/plain'
import { type Account, IdentityError } from '#backend/identity/contract'
import { type Driver, DRIVERS, type Vehicle, VEHICLES } from '#records/drivers'
import { PERSONNEL } from '#records/personnel'
import { otherDriver } from '#nhansu/drivers/core/fleet'
import { adminsOnly, type Call, callable, FunctionError, sentText } from '#backend/functions/registry'

/** Whoever reads a password that all accounts begin with can sign as any new driver: none is kept here. */
const SHARED_PASSWORD = 'driverSettings/accounts'

function driverOf(call: Call) {
  const email = sentText(call.data.email, 200)
  const driver = email && !email.includes('/') && call.backend.documents.get<Driver>(`${DRIVERS}/${email}`)
  if (!driver) throw new FunctionError('NOT_FOUND', 'Không có hồ sơ tài xế này.')
  return email
}

/**
 * The driver's account. One that an employee, a partner or the driver has already stays as it is. Anybody else who took
 * the address before is out: the account gets the password that the administration hands over.
 */
callable('gnxCapTaiKhoan', adminsOnly, async (call) => {
  const email = driverOf(call)
  const { documents, identity } = call.backend
  const password = typeof call.data.password === 'string' ? call.data.password : ''
  const known = identity.getUserByEmail(email)
  const { authCreated, uid, hoTen: displayName = '' } = documents.get<Driver>(`${DRIVERS}/${email}`)!
  const isKnown = (account: Account) =>
    (uid ? uid === account.uid : authCreated) ||
    !!documents.get(`${PERSONNEL}/${account.uid}`) ||
    Object.keys(account.claims).length > 0
  const existed = !!known && isKnown(known)
  const given = { password, passwordBy: call.caller.uid, displayName }
  try {
    const account = existed
      ? known
      : await (known
          ? identity.updateUser(known.uid, { ...given, lockedUntil: 0 })
          : identity.createUser({ email, ...given }))
    documents.update(`${DRIVERS}/${email}`, { authCreated: true, uid: account.uid, updatedAt: new Date() })
    documents.delete(SHARED_PASSWORD)
  } catch (error) {
    if (!(error instanceof IdentityError)) throw error
    const weak = error.code === 'WEAK_PASSWORD'
    throw new FunctionError('INVALID_ARGUMENT', weak ? 'mật khẩu quá yếu' : 'email không hợp lệ')
  }
  return { existed }
})

/** The driver sets a new one at the next signature. */
callable('gnxDatLaiPin', adminsOnly, (call) => {
  const email = driverOf(call)
  call.backend.documents.update(`${DRIVERS}/${email}`, { pinHash: deleteField(), updatedAt: new Date() })
  return { ok: true }
})

callable('gnxXoaTaiXe', adminsOnly, (call) => {
  const email = driverOf(call)
  const { documents, identity } = call.backend
  const vehicles = documents.list<Vehicle>(VEHICLES, { where: [['driverEmail', '==', email]] })
  const others = documents.list<Driver>(DRIVERS).map(({ id, data }) => ({ ...data, email: id }))
  const freed = vehicles.map(({ id, path, data }) => {
    const { email: driverEmail = deleteField(), hoTen: driverName = deleteField() } =
      otherDriver(data.vehicleNo || id, email, others) ?? {}
    return { update: path, data: { driverEmail, driverName, updatedAt: new Date() } }
  })
  documents.commit([...freed, { delete: `${DRIVERS}/${email}` }])
  // An employee or a partner who also drives keeps the account.
  const account = identity.getUserByEmail(email)
  if (account && !documents.get(`${PERSONNEL}/${account.uid}`) && !Object.keys(account.claims).length)
    identity.deleteUser(account.uid)
  return { ok: true }
})
