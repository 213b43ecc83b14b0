// A worker's file lies where the worker does: who may see it depends on the unit. Panels of who has left wait for others.
import { setImmediate as breathe } from 'node:timers/promises'
import type { ListOptions, Operation } from '#backend/documents/admin'
import { deleteField } from '#backend/documents/plain'
import type { Backend } from '#backend/services'
import { type AssignmentLine, ASSIGNMENTS } from '#records/assignments'
import { COL } from '#records/garden'
import { COL_HR, type PersonnelFile } from '#records/personnel-files'
import type { Panel } from '#records/panels'
import type { ReceptionPoint, Unit } from '#records/units'
import { hasLeft, type Worker } from '#records/workers'
import { formerLine, holdsOn, isUsedOn } from '#sanluong/panels/core/former-line'
import { personnelFileId } from '#sanluong/workforce/core/worker-codes'
import { addDays, dayOf, today } from '#utils/dates'
import { correct } from '#backend/jobs/correct'
import { daily, onChange, onWrite } from '#backend/jobs/index'

onWrite(COL.workers, ({ backend: { documents }, id, before, after: worker }) => {
  if (!worker || (before?.idphongban === worker.idphongban && before?.idbophan === worker.idbophan)) return
  const code = worker.idnhanvien || id
  // Older catalogs name some codes twice: then the file stays where it is.
  const others = documents.list(COL.workers, { where: [['idnhanvien', '==', code]], limit: 2 })
  if (others.some((one) => one.id !== id)) return
  const place = { idphongban: worker.idphongban ?? '', idbophan: worker.idbophan ?? '' }
  const path = `${COL_HR.nhansu}/${personnelFileId(code)}`
  const file = documents.get<PersonnelFile>(path)
  if (!file || (file.idphongban === place.idphongban && file.idbophan === place.idbophan)) return
  // The print shows them in words. Departments outside the gardens stand there in words alone.
  const unit = place.idphongban && documents.get<Unit>(`${COL.doi}/${place.idphongban}`)
  const point = place.idbophan && documents.get<ReceptionPoint>(`${COL.to}/${place.idbophan}`)
  const words = unit && file.phongBan ? { phongBan: unit.ten_doi ?? '', boPhan: (point && point.ten_to) || '' } : {}
  documents.update(path, { ...place, ...words })
})

// Panels bear the name beside the code, and people look for it. `updatedAt` stays: an import can still be taken back.
onChange(COL.workers, ['ten_nhanvien'], ({ backend: { documents }, id, after: worker }) => {
  const ten_congnhan = worker.ten_nhanvien
  if (!ten_congnhan) return
  const isRunning = isUsedOn(today())
  correct(documents, COL.phancao, { idnhanvien: worker.idnhanvien || id }, (panel) =>
    isRunning(panel) ? { ten_congnhan } : undefined,
  )
})

/** As the page does it for who leaves at once. Whoever was weighed later still works here: then the day is wrong. */
function freePanels({ documents }: Backend, code: string, day: string) {
  const of = <Stored extends object>(name: string) =>
    documents.list<Stored>(name, { where: [['idnhanvien', '==', code]] })
  // What ends with him was his to the end.
  const panels = of<Panel>(COL.phancao).filter(({ data }) => isUsedOn(addDays(day, 1))(data))
  if (!panels.length) return
  const later: ListOptions = {
    where: [
      ['idnhanvien', '==', code],
      ['ngay', '>', day],
    ],
    limit: 1,
  }
  const lines = of<AssignmentLine>(ASSIGNMENTS)
  const known = lines.map(({ data }) => data)
  const isHeld = holdsOn(
    day,
    panels.map(({ data }) => data),
  )
  if (documents.count(COL.weighings, later)) return
  const updatedAt = new Date().toISOString()
  const ended = { trangThai: 'closed', denNgay: day, lyDo: 'nghi_viec', updatedAt }
  const nobody = { idnhanvien: deleteField(), ten_congnhan: deleteField(), trongChoPhan: true }
  documents.commit([
    ...lines.filter(({ data }) => isHeld(data)).map(({ path }) => ({ update: path, data: ended })),
    ...panels.flatMap(({ path, data }): Operation[] => {
      const [id, line] = formerLine(data, known, day, 'nghi_viec') ?? []
      const freed = { update: path, data: { ...nobody, freedAt: day, freedReason: 'nghi_viec', updatedAt } }
      return id ? [freed, { set: `${ASSIGNMENTS}/${id}`, data: line! }] : [freed]
    }),
  ])
}

daily('panels of who has left', '00:15', async (backend) => {
  const gone = backend.documents
    .list<Worker>(COL.workers, { where: [['ngay_nghi_viec', '>', '']] })
    .filter(({ data }) => hasLeft({ ngay_nghi_viec: data.ngay_nghi_viec }, today()))
  for (const { id, data } of gone) {
    freePanels(backend, data.idnhanvien || id, dayOf(data.ngay_nghi_viec))
    await breathe()
  }
})
