// The people of the company, their private data, sessions and rights.
import type { Ask, Rules } from './index'
import { changed, isAdmin, isOwn, mayWrite, staff } from './people'

/** What everybody keeps up to date about themselves. */
const ownFields = new Set(
  `phone personalEmail dateOfBirth gender maritalStatus placeOfBirth ethnicity religion permanentAddress currentAddress
  emergencyContact photoUrl lastLogin lastLoginDevice updatedAt updatedBy`.split(/\s+/),
)

const catalog = { read: (ask: Ask) => !!staff(ask), write: isAdmin }

export const rules: Rules = {
  categoryPersonnel: {
    read: (ask) => !!staff(ask) || isOwn(ask),
    // Rights are given by the server's functions only.
    write: (ask) =>
      isAdmin(ask)
        ? !ask.next || !changed(ask).includes('appRolesCache')
        : mayWrite(ask) && isOwn(ask) && !!ask.doc && !!ask.next && changed(ask).every((name) => ownFields.has(name)),
  },
  'categoryPersonnel/{uid}/private': {
    read: (ask) => isAdmin(ask) || ask.caller?.uid === ask.above.uid,
    write: (ask) => isAdmin(ask) || (mayWrite(ask) && ask.caller?.uid === ask.above.uid),
  },
  users: {
    // Older records may lie under another id: then the e-mail tells whose they are. Anybody can sign up under a free one.
    read: (ask) => isAdmin(ask) || (!!staff(ask) && ask.doc?.email === ask.caller!.email) || isOwn(ask),
    write: isAdmin,
  },
  user_sessions: { read: isOwn, write: isOwn, auditorsToo: true },
  roleDefinitions: catalog,
  positionRoles: catalog,
  appPermissions: catalog,
  categoryDepartments: catalog,
  categoryPositions: catalog,
  categoryTeams: catalog,
  categoryFactories: catalog,
}
