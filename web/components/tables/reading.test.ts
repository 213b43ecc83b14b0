import { expect, test, vi } from 'vitest'
import { reading } from './reading'

test('of two questions the newest counts, whichever is answered last; a failure leaves what was there', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const asked: { answer: (text: string) => void; fail: (error: Error) => void }[] = []
  const day = reading('Lỗi tải', () => new Promise<string>((answer, fail) => asked.push({ answer, fail })))
  const [first, second] = [day.load(), day.load()]
  asked[1]!.answer('new')
  await second
  asked[0]!.fail(new Error('late'))
  await first
  expect([day.data, day.problem, day.loading]).toEqual(['new', '', false])
  const third = day.load()
  asked[2]!.fail(new Error('Máy chủ bận'))
  await third
  expect([day.data, day.problem, day.loading]).toEqual(['new', 'Máy chủ bận', false])
})
