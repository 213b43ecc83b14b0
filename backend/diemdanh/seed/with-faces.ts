// Enrolled faces of the sample company, made after its workers. They belong to nobody: no camera finds them.
import type { Backend } from '#backend/services'
import { type FaceEnrolment, FACES } from '#records/faces'
import { COL } from '#records/garden'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { teams } from '#records/teams'
import type { ReceptionPoint } from '#records/units'
import { hasLeft, type Worker } from '#records/workers'
import { today } from '#utils/dates'
import { settings } from '#utils/settings'
import { dice } from '#backend/seed/dice'
import { accounts, type SampleRecords } from '#backend/seed/index'

export function sample({ documents }: Backend): SampleRecords {
  const chance = dice(128)
  const records: SampleRecords = {}
  const now = new Date()
  // The fixed fields follow `about` and win over it. Whoever enrols is also named as the one who
  // recorded the consent, and both carry the same moment.
  const enrol = (id: string, about: FaceEnrolment, enrolledBy = 'doitruong') => {
    const consent = { hinhThuc: 'truc_tiep', version: settings.policyVersion, ghiNhanBoi: enrolledBy, at: now } as const
    // Each of the 128 numbers lies between -0.2 and 0.2, so a draw of 0.75 gives 0.1, rounded to
    // what a 32-bit float can hold.
    const face: FaceEnrolment = {
      ...about,
      faceDescriptor: Array.from({ length: 128 }, () => Math.fround(chance() * 0.4 - 0.2)),
      hasOfflineDescriptor: true,
      enrolledAt: now,
      lastUpdated: now,
      enrolledBy,
      status: 'active',
      khuonMatDongY: consent,
    }
    records[`${FACES}/${id}`] = face
  }
  // These two enrol themselves; for the others `doitruong` stands as the one who did it.
  for (const uid of ['admin', 'doitruong']) {
    const { hoTen, employeeCode } = accounts[uid]!
    enrol(uid, { name: hoTen, employeeCode }, uid)
  }
  // This reads what is already stored, so the personnel must be there first. Only people with a
  // team match, which leaves out the sample guards, whose records have none.
  for (const { id, data } of documents.list<Personnel>(PERSONNEL, { where: [['team', '>', '']] }))
    enrol(id, { name: data.hoTen, employeeCode: data.employeeCode })

  // Three of four workers of one reception point of the sample team leader; the server deletes the faces of who has left.
  const point = documents.list<ReceptionPoint>(COL.to).find(({ data }) => data.ten_to?.endsWith(teams.VA))
  // If no reception point matches, the search goes on with an empty idbophan instead of failing.
  const where: [string, '==', string][] = [['idbophan', '==', point?.data.idbophan ?? '']]
  for (const [at, { data }] of documents.list<Worker>(COL.workers, { where }).entries()) {
    const { idnhanvien: code, ten_nhanvien: name, idphongban: doiId, idbophan: toId } = data
    // Indexes 0, 4, 8 and so on get no face, so of eight workers six remain. Those who have left
    // are counted in the index too, and drop out besides.
    if (at % 4 && !hasLeft(data, today())) enrol(`nv_${code}`, { name, employeeCode: code, maNV: code, doiId, toId })
  }
  return records
}
