import { expect, test, vi } from 'vitest'
import { serverList } from './server-list'

interface Crate {
  id: string
  weight: number
  gone?: boolean
}

test('a list shows the device’s copy, then the server’s records, and keeps them when a later reading fails', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  let answer: () => Promise<Crate[]> = () => Promise.reject(new Error('no network'))
  const kept = vi.fn()
  const list = serverList<Crate>('crates', {
    read: () => answer(),
    copy: () => [{ id: 'old', weight: 1 }],
    arrived: kept,
    order: (one, other) => one.weight - other.weight,
    only: ({ gone }) => !gone,
  })
  const { rows } = list
  const shown = () => rows.map(({ id }) => id).join()

  expect([await list.load(), shown(), list.problem, list.fresh]).toEqual([false, 'old', 'no network', false])
  expect(kept).not.toHaveBeenCalled()

  answer = async () => [
    { id: 'b', weight: 2 },
    { id: 'a', weight: 1 },
    { id: 'c', weight: 3, gone: true },
  ]
  expect([await list.load(), shown(), list.problem, list.fresh]).toEqual([true, 'a,b', '', true])

  answer = () => Promise.reject(new Error('refused'))
  await expect(list.renew()).rejects.toThrow('refused')
  expect([shown(), list.problem]).toEqual(['a,b', 'refused'])

  list.put('new', { weight: 9 })
  list.put('b', { gone: true })
  expect([shown(), list.byId('new'), list.byId(undefined)]).toEqual(['new,a', { id: 'new', weight: 9 }, undefined])
  list.drop('a')
  expect(shown()).toBe('new')
})

test('a slow reading replaces no newer one, nor its success', async () => {
  const answers: ((answer: Crate[] | Promise<never>) => void)[] = []
  const list = serverList<Crate>('crates', { read: () => new Promise((answer) => answers.push(answer)) })
  const [slow, lost, quick] = [list.renew(), list.renew(), list.renew()]
  answers[2]!([{ id: 'new', weight: 2 }])
  await quick
  answers[0]!([{ id: 'old', weight: 1 }])
  answers[1]!(Promise.reject(new Error('no network')))
  await Promise.all([slow, lost])
  expect([list.rows.map(({ id }) => id), list.problem]).toEqual([['new'], ''])
})

test('a reading that finds nothing new does not overtake the rows of the one before', async () => {
  const answers: ((answer: Crate[] | undefined) => void)[] = []
  const list = serverList<Crate>('crates', { read: () => new Promise((answer) => answers.push(answer)) })
  const [first, second] = [list.renew(), list.renew()]
  answers[1]!(undefined)
  await new Promise((done) => setTimeout(done))
  expect(list.fresh).toBe(false) // nobody takes the list for an empty one meanwhile
  answers[0]!([{ id: 'a', weight: 1 }])
  await Promise.all([first, second])
  expect(list.rows).toHaveLength(1)
})

test('what is written here while thousands of older rows are put in order stays', async () => {
  const crates = Array.from({ length: 900 }, (_, at) => ({ id: `${at}`, weight: (at * 7) % 900 }))
  let begun = false
  const list = serverList<Crate>('crates', {
    read: async () => crates,
    order(one, other) {
      if (!begun) queueMicrotask(write)
      begun = true
      return one.weight - other.weight
    },
  })
  function write() {
    expect(list.rows).toHaveLength(0)
    list.put('new', { weight: 1 })
    list.put('5', { weight: 36 })
    list.drop('6')
  }
  await list.renew()
  const weights = ['new', '5', '6', '7'].map((id) => list.byId(id)?.weight)
  expect([list.rows.length, ...weights]).toEqual([900, 1, 36, undefined, 49])
})
