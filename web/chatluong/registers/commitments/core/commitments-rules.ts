// Whose promise of confidentiality is in force.
import type { Commitment } from '#records/laboratory-registers'
import { nameOfPerson } from '#records/personnel'
import { today } from '#utils/dates'

/** It holds through its last day. */
export const isLapsed = ({ hieuLucDen }: Pick<Commitment, 'hieuLucDen'>, day = today()) =>
  !!hieuLucDen && hieuLucDen < day

interface Person {
  id: string
  hoTen?: string
  name?: string
  status?: string
}
const plain = (name = '') => name.trim().toLowerCase()

/** Colleagues without one. Older records hold only a name. */
export function withoutCommitment<One extends Person>(
  people: readonly One[],
  all: readonly Commitment[],
  day = today(),
) {
  const signed = new Set(
    all
      .filter((one) => one.doiTuong === 'nhansu' && !isLapsed(one, day))
      .flatMap(({ userId, hoTen }) => [userId, plain(hoTen)])
      .filter(Boolean),
  )
  return people.filter(
    (one) => one.status !== 'inactive' && !signed.has(one.id) && !signed.has(plain(nameOfPerson(one))),
  )
}
