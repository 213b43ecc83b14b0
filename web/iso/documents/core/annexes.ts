// The annexes of a document while they are edited.
import { isCycle, RECORD_CYCLES } from '#iso/records/core/cycles'
import type { Annex } from '#records/iso-documents'

/** `file`: chosen and not yet stored. */
export type WorkingAnnex = Annex & { file?: File }

export function newAnnex(list: readonly Annex[]): WorkingAnnex {
  const numbers = list.map(({ code }) => Number(/^Phụ lục\s+(\d+)$/i.exec(code.trim())?.[1] ?? 0))
  const number = Math.max(list.length, ...numbers) + 1
  const id = `pl_${Date.now().toString(36)}${Math.random().toString(36).slice(2, 7)}`
  return { id, code: `Phụ lục ${number}`, name: '', type: 'form' }
}

export function setCycle(annex: WorkingAnnex, cycle: string) {
  if (isCycle(cycle)) {
    annex.recordCycle = cycle
    annex.recordGraceDays ??= RECORD_CYCLES[cycle].grace
  } else {
    delete annex.recordCycle
    delete annex.recordGraceDays
  }
}

/** What is missing before anything is stored; '' when all is there. */
export function annexProblem(list: readonly WorkingAnnex[]): string {
  for (const [at, { code, name, file, fileUrl }] of list.entries()) {
    if (!code.trim() || !name.trim()) return `Phụ lục thứ ${at + 1} thiếu mã hoặc tên`
    if (!file && !fileUrl) return `Phụ lục "${name}" chưa có file`
  }
  return ''
}

/** An annex as it is stored, but for its file. */
export function cleanAnnex(annex: WorkingAnnex): Annex {
  const { id, code, name, type, formSchema, externalApp, recordCycle } = annex
  const clean: Annex = { id, code: code.trim(), name: name.trim(), type: type || 'form' }
  if (formSchema?.length) clean.formSchema = formSchema
  if (externalApp?.url) clean.externalApp = externalApp
  if (isCycle(recordCycle)) {
    const days = annex.recordGraceDays ?? -1
    clean.recordCycle = recordCycle
    clean.recordGraceDays = days >= 0 ? days : RECORD_CYCLES[recordCycle].grace
  }
  return clean
}
