/*
 * Writes minutes into a seeded backend and reads back what the write handlers made of them. The
 * first test follows the production block from a draft to signed minutes, the second the push
 * inboxes of two signers. Within a test each update builds on the ones before, so their order
 * matters.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { PUSH_INBOX, type PushInbox } from '#records/push'
import { SUPERVISION_MINUTES } from '#records/supervision-minutes'
import { WEIGHINGS } from '#records/weighings'

test('minutes say what tappers brought as it was weighed, whatever a page sends', async () => {
  const slip = (ngay: string, idnhanvien: string, nuoc: number) => ({
    ngay,
    idnhanvien,
    nuoc,
    idbophan: 'P',
    ten_nvns: idnhanvien.toUpperCase(),
  })
  const [path, day] = [`${SUPERVISION_MINUTES}/m`, '2026-11-19']
  const { documents } = await withBackend({
    [`${WEIGHINGS}/1`]: slip(day, 'a', 25),
    [`${WEIGHINGS}/2`]: slip('2026-11-17', 'a', 20),
    [`${WEIGHINGS}/3`]: slip(day, 'b', 7),
    [path]: { trangThai: 'nhap', ngay: day, toId: 'P', m7: { _boi: 'u' } },
  })
  const block = () => documents.get(path)!.m7
  expect(block(), 'nobody has asked for the tables').toEqual({ _boi: 'u' })
  // The page claims 5 now and 40 before. The slips say 25 on the day and 20 two days earlier, a
  // rise of 5 on 20, hence 25%. Worker b is added although the page left him out; without an
  // earlier slip his truoc stays empty.
  documents.update(path, { 'm7.nuoc': [{ ma: 'a', ten: 'A', nay: 5, truoc: 40 }] })
  expect(block()).toMatchObject({
    _boi: 'u',
    nuoc: [
      { ma: 'a', truoc: 20, nay: 25, canhBao: 'tăng 25%' },
      { ma: 'b', truoc: '', nay: 7 },
    ],
  })

  // The leader changes them until somebody has signed; after that they stay.
  const thanhVien = [{ uid: 'u', ten: 'U', vai: 'tt' }]
  // Waiting for signatures does not freeze the figures yet: the 5 is replaced by 25 once more.
  documents.update(path, { thanhVien, trangThai: 'choKy', 'm7.nuoc': [{ ma: 'a', ten: 'A', nay: 5, truoc: 40 }] })
  expect(block()).toMatchObject({ nuoc: [{ nay: 25 }, { nay: 7 }] })
  documents.update(path, { chuKy: { 'u#tt': { ten: 'U' } } })
  // After the signature the slip says 52; a fresh calculation would show that number instead of
  // 25.
  documents.update(`${WEIGHINGS}/1`, { nuoc: 52 })
  documents.update(path, { 'm7.nhanXet': 'x' })
  expect(block()).toMatchObject({ nuoc: [{ nay: 25 }, { nay: 7 }] })
})

test('whoever has signed is not asked again by a page that he opens later', async () => {
  const path = `${SUPERVISION_MINUTES}/m`
  const thanhVien = ['u', 'v'].map((uid) => ({ uid, ten: uid, vai: 'tt' }))
  const { documents } = await withBackend({
    'categoryPersonnel/u': { status: 'active' },
    'categoryPersonnel/v': { status: 'active' },
    [path]: { trangThai: 'nhap', ngay: '2026-11-19', thanhVien },
  })
  const asked = () => ['u', 'v'].map((uid) => documents.get<PushInbox>(`${PUSH_INBOX}/${uid}`)?.messages.length)
  documents.update(path, { trangThai: 'choKy' })
  // The pushes go out asynchronously, and an inbox that does not exist yet gives undefined, so
  // this waits.
  await vi.waitFor(() => expect(asked()).toEqual([1, 1]))
  documents.update(path, { chuKy: { 'u#tt': { ten: 'u' } } })
  expect(asked()).toEqual([0, 1])
})
