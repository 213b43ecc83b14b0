// What the administration has the server do to the drivers' accounts.
import { deleteField } from '#backend/documents/plain'
import { type Driver, DRIVERS, type Vehicle, VEHICLES } from '#records/drivers'
import { PERSONNEL } from '#records/personnel'
import { adminsOnly, type Call, callable, FunctionError, text } from './registry'

function driverOf(call: Call) {
  const email = text(call.data.email, 200)
  const driver = email && !email.includes('/') && call.backend.documents.get<Driver>(`${DRIVERS}/${email}`)
  if (!driver) throw new FunctionError('NOT_FOUND', 'Không có hồ sơ tài xế này.')
  return email
}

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
  const free = { driverEmail: deleteField(), driverName: deleteField(), updatedAt: new Date() }
  documents.commit([...vehicles.map(({ path }) => ({ update: path, data: free })), { delete: `${DRIVERS}/${email}` }])
  // An employee who also drives keeps the account.
  const account = identity.getUserByEmail(email)
  if (account && !documents.get(`${PERSONNEL}/${account.uid}`)) identity.deleteUser(account.uid)
  return { ok: true }
})
