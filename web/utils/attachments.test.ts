import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { removeFile } from './attachments'

test('a file is removed by its path, and by the address that a record keeps', async () => {
  const { files } = await withBackend()
  const names = ['avatars/test/ảnh 1.jpg', 'avatars/test/2.jpg']
  for (const name of names) await files.put(name, 'x', 'image/jpeg')
  await removeFile(names[0])
  await removeFile(files.url(names[1]!)!)
  expect(files.list('avatars')).toEqual([])
})
