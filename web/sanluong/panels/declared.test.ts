import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { db, doc, setDoc, updateDoc, writeBatch } from '#utils/db'

test('a new period takes the former one’s values along', async () => {
  const at = (id: string) => doc(db, 'cansanluong_phancao', id)
  await withBackend({ 'cansanluong_phancao/a': { idvc_phancao: 'a', dien_tich: -2 } })
  await updateDoc(at('a'), { idnhanvien: 'CN1' })
  const next = writeBatch(db)
  next.set(at('a_2'), { idvc_phancao: 'a', dien_tich: -2, ngay_hieuluc: '2026-05-01' })
  next.update(at('a'), { ngay_hethieuluc: '2026-04-30' })
  await next.commit()
  await expect(setDoc(at('b'), { dien_tich: -2 })).rejects.toThrow('Diện tích: từ 0 đến 60 ha')
  await expect(updateDoc(at('a'), { ngay_hieuluc: '2062-12-24' })).rejects.toThrow('Ngày hiệu lực: từ 01/01/2000 đến')
})
