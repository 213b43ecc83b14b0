// Personnel files of workers, with their private part and photos: for administrators and those whom a grant names.
import type { FileRule } from '#backend/files/contract'
import { COL, type HrAccess, type HrGrant } from '#records/garden'
import { roleOf } from '#records/personnel'
import { COL_HR, FILE_DAYS_FIELDS, PII_DOC, PII_KEYS, PII_SUB } from '#records/personnel-files'
import { NEVER_IN_FILE } from '#sanluong/workforce/core/file-fields'
import { grantCovers, grantOf, grantsByAccount, isHrMaster } from '#sanluong/workforce/core/hr-grants'
import { personnelFileId } from '#sanluong/workforce/core/worker-codes'
import type { Ask, Rules } from '#backend/rules/index'
import { type Asker, changed, isAdmin, mayWrite, staff } from '#backend/rules/people'
import { insist, noteUnless } from '#backend/rules/refusal'

/** The caller's grant; auditors see the files, but no personal data without one. */
export function hrGrant(ask: Asker): HrGrant | undefined {
  const person = staff(ask)
  if (!person || (isHrMaster(person) && !isAdmin(ask))) return undefined
  const grant = grantOf(person, ask.caller!.uid, grantsByAccount(ask.get(`${COL.rights}/hr_access`) as HrAccess | null))
  const { may } = ask
  if (!grant || !may || roleOf(person) === 'auditor') return grant
  // Not as long as somebody else may know his password.
  const units: ('' | `:${string}`)[] = grant.scope === '*' ? [''] : grant.scope.map((unit) => `:${unit}` as const)
  if (!units.every((unit) => may(`files.keep${unit}`))) return undefined
  return { ...grant, pii: grant.pii && units.every((unit) => may(`files.private${unit}`)) }
}

/** Does the caller keep the workers of this unit? */
export const keepsWorkersOf = (ask: Asker, unit: unknown) =>
  mayWrite(ask) && grantCovers(hrGrant(ask), unit as string | undefined)

/** The unit of a file; before there is one, that of the worker. Older workers do not lie under their codes. */
function unitOf({ get, find }: Pick<Ask, 'get' | 'find'>, file: string) {
  const known = get(`${COL_HR.nhansu}/${file}`) ?? get(`${COL.workers}/${file}`)
  if (known || !file) return known?.idphongban as string | undefined
  const [worker, other] = find(COL.workers, 'idnhanvien', '==', file)
  return other ? undefined : (worker?.idphongban as string | undefined)
}

const sees = (ask: Asker, unit: () => unknown, personal = false) => {
  const grant = hrGrant(ask)
  return (
    !!grant && (!personal || grant.pii) && (grant.scope === '*' || grantCovers(grant, unit() as string | undefined))
  )
}

const catalog = {
  read: (ask: Ask) => !!hrGrant(ask),
  write: (ask: Ask) => hrGrant(ask)?.scope === '*',
}

/** Wages go to the bank account that stands there: nothing is changed, nor prepared for whoever gets the code one day. */
function onlyBrings(ask: Ask) {
  const code = String(ask.next!.maNV ?? '')
  const isWorker =
    personnelFileId(code) === ask.above.file && ask.find(COL.workers, 'idnhanvien', '==', code).length > 0
  return (
    noteUnless(isWorker, 'nobody in the register has this code') &&
    insist(
      !changed(ask).some((name) => ask.doc?.[name]),
      'Dữ liệu cá nhân đã có: chỉ người được cấp quyền PII mới sửa được.',
    )
  )
}

const ofPrivatePart = new Set<string>(['maNV', ...PII_KEYS])

export const rules: Rules = {
  [COL_HR.nhansu]: {
    holds: FILE_DAYS_FIELDS,
    read: (ask) => sees(ask, () => (ask.doc ? ask.doc.idphongban : unitOf(ask, ask.id))),
    // Nothing deletes a file, and none holds what belongs into its private part.
    write: (ask) =>
      !!ask.next &&
      !NEVER_IN_FILE.some((key) => key in ask.next!) &&
      sees(ask, () => unitOf(ask, ask.id)) &&
      sees(ask, () => ask.next!.idphongban),
  },
  [`${COL_HR.nhansu}/{file}/${PII_SUB}`]: {
    read: (ask) => sees(ask, () => unitOf(ask, ask.above.file!), true),
    // An import by somebody who keeps all units brings personal data that he may not read afterwards, nor change.
    write: (ask) =>
      !!ask.next &&
      ask.id === PII_DOC &&
      Object.keys(ask.next).every((key) => ofPrivatePart.has(key)) &&
      (sees(ask, () => unitOf(ask, ask.above.file!), true) || (hrGrant(ask)?.scope === '*' && onlyBrings(ask))),
  },
  [COL_HR.phongban]: catalog,
  [COL_HR.bophan]: catalog,
}

/** `nhansu_photos/FILE/photo.jpg` */
export const workerPhotos: FileRule = {
  read: (ask) => sees(ask, () => ask.rest[0] && unitOf(ask, ask.rest[0])),
  write: (ask) =>
    ask.rest.length === 2 &&
    (!ask.next || /^image\/(?!svg)/.test(ask.next.type)) &&
    sees(ask, () => unitOf(ask, ask.rest[0]!)),
}
