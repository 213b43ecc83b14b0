import { expect, onTestFinished, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { removeFile, uploadFile, uploadOnce } from './attachments'
import { auth } from '#utils/server/backend'
import { takePage } from '#utils/server/whose-page'

test('a file is removed by its path, and by the address that a record keeps', async () => {
  const { files } = await withBackend()
  const names = ['avatars/test/ảnh 1.jpg', 'avatars/test/2.jpg']
  for (const name of names) await files.put(name, 'x', 'image/jpeg')
  await removeFile(names[0])
  await removeFile(files.url(names[1]!)!)
  expect(files.list('avatars')).toEqual([])
})

test('a photo that was stored, but whose answer got lost, is found again instead of being refused', async () => {
  const person = {
    role: 'user' as const,
    status: 'active' as const,
    appRolesCache: { sanluong: { roles: ['editor'] } },
  }
  await withBackend({ 'categoryPersonnel/u': person }, { as: { uid: 'u', ...person } })
  const photo = new Blob(['x'], { type: 'image/jpeg' })
  const path = 'sanluong/giamsat/VA1/1_1.jpg'
  const address = await uploadFile(path, photo)
  expect(await uploadFile(path, photo)).toBe(address)
  await expect(uploadFile(path, new Blob(['y'], photo))).rejects.toMatchObject({ code: 'storage/unauthorized' })
  expect(await uploadOnce(path, new Blob(['y'], photo))).toBe(address)
})

test('what waits on a page is not sent in the name of who has signed in beside it', async () => {
  const { files } = await withBackend()
  onTestFinished(() => takePage(''))
  takePage('binh')
  const path = 'checkin_evidence/evidence_1_a.jpg'
  await expect(uploadFile(path, new Blob(['x'], { type: 'image/jpeg' }))).rejects.toThrow('Người khác vừa đăng nhập')
  expect(files.list('checkin_evidence')).toEqual([])
})

test('where the sign-in has run out without a network, who sends a photo hears that it failed', async () => {
  await withBackend()
  const asked = vi.spyOn(auth.currentUser!, 'getIdToken')
  onTestFinished(() => asked.mockRestore())
  // The SDK asks after us, and goes on waiting.
  asked.mockRejectedValueOnce(new Error('auth/network-request-failed')).mockReturnValue(new Promise(() => {}))
  await expect(uploadFile('sanluong/giamsat/VA1/2_1.jpg', new Blob(['x']))).rejects.toThrow('network-request-failed')
})
