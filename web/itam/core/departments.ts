// Departments as the console offers them, and which one a computer belongs to by the name that its agent was told.
import { type Department, nameOfDepartment } from '#records/departments'
import type { ItDevice } from '#records/it-assets'
import { byText, compareText, unaccented } from '#utils/text'

type Named = Department & { id: string }

/** By factory, in the order of their codes; first those without one. */
export function departmentGroups(departments: readonly Named[], factoryName: (code: string) => string) {
  const codes = [...new Set(departments.map(({ factory }) => factory ?? ''))].sort(compareText)
  return codes.map((code) => ({
    label: code ? factoryName(code) : '(Khác)',
    items: departments
      .filter(({ factory = '' }) => factory === code)
      .map((one) => ({ value: one.id, label: nameOfDepartment(one) || one.id }))
      .sort(byText(({ label }) => label)),
  }))
}

/** Case, accents and blanks do not matter. */
const norm = unaccented

export interface Match {
  id: string
  departmentId: string
}

/** Only a name that one department alone has decides. */
export function matchByName(devices: readonly (ItDevice & { id: string })[], departments: readonly Named[]) {
  const byName = new Map<string, string[]>()
  for (const one of departments) {
    const name = norm(nameOfDepartment(one))
    if (name) byName.set(name, [...(byName.get(name) ?? []), one.id])
  }
  const found: Match[] = []
  let [ambiguous, missing] = [0, 0]
  for (const { id, department } of devices) {
    const [departmentId, other] = byName.get(norm(department)) ?? []
    if (!departmentId) missing++
    else if (other) ambiguous++
    else found.push({ id, departmentId })
  }
  return { found, ambiguous, missing }
}
