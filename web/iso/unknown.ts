// In place of documents and their earlier revisions while they are not known: still loading, or not to be had.
import { nothing } from 'lit-html'
import { failure, skeleton } from '#components/screens'
import { networkIsAway } from '#utils/network'
import { subscribeDocs, subscribeVersions } from './mirrors'
import { allDocs, allVersions, failed, loaded } from './page'

/** Nothing once there are some. */
export function unknownDocs() {
  if (allDocs.length) return undefined
  if (failed.has('docs'))
    return failure('Không tải được danh sách tài liệu.', 'Kiểm tra mạng rồi thử lại.', subscribeDocs)
  return loaded.has('docs') ? undefined : skeleton()
}

/** Above documents of which some may be missing. */
export const missingDocs = () =>
  allDocs.length && failed.has('docs')
    ? failure('Không tải được đủ danh sách tài liệu.', 'Danh sách bên dưới có thể thiếu hoặc đã cũ.', subscribeDocs)
    : nothing

/** That there are none is said only when all are known; without a network, those of this device. */
export const noDocs = (words: unknown) =>
  loaded.has('docs') || failed.has('docs') || networkIsAway() ? words : skeleton()

/** Earlier revisions that could not be read are not none. */
export function unknownVersions() {
  if (failed.has('versions'))
    return failure('Không tải được các lần soát xét trước.', 'Kiểm tra mạng rồi thử lại.', subscribeVersions)
  return loaded.has('versions') || allVersions.length ? nothing : skeleton()
}
