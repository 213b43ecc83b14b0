// A device asks which of the faces that it keeps have been taken back; of the enrolments themselves it learns nothing.
import { type FaceEnrolment, FACES } from '#records/faces'
import { isDocumentId } from '#utils/text'
import { callable, staffOnly } from './registry'

/** More than any device keeps. */
const MOST = 20_000

callable('facesTakenBack', staffOnly, ({ data: { ids }, backend: { documents } }) =>
  (Array.isArray(ids) ? (ids as unknown[]).slice(0, MOST) : []).filter(
    (id) =>
      typeof id === 'string' &&
      isDocumentId(id) &&
      documents.get<FaceEnrolment>(`${FACES}/${id}`)?.status === 'deleted',
  ),
)
