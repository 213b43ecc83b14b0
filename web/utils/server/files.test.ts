import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { ref, storage, uploadBytes } from './files'
import { reasonOf } from '#utils/reason'

test('a file that was saved again after it was chosen is asked for anew', async () => {
  await withBackend({}, { as: { uid: 'an', role: 'admin' } })
  const changed = new File(['cũ'], 'so.xlsx')
  const refused = new DOMException('The requested file could not be read', 'NotReadableError')
  changed.slice = () => Object.assign(new Blob(), { arrayBuffer: () => Promise.reject(refused) })
  const sent = uploadBytes(ref(storage, 'iso/records/a/so.xlsx'), changed)
  await expect(sent.catch(reasonOf)).resolves.toContain('Hãy chọn lại tệp')
})
