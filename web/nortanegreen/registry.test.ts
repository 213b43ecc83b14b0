/*
 * Checks how a path becomes a key and how modules are loaded. The tests share one table of
 * factories with the engine's modules, so theirs are registered under test/. Exports are kept once
 * a module has run, which is why each test takes keys that nothing has asked for before.
 */
import { describe, expect, it } from 'vitest'
import './modules'
import { CFP_MODUN, giaiDuong, type ModuleFactory, napModun } from './registry'

it.each([
  ['./hang-so', 'engine/hang-so'],
  ['hang-so', 'engine/hang-so'],
  ['../kho/so-sanh', 'kho/so-sanh'],
  ['../hang-so', 'engine/hang-so'],
  ['kho/so-sanh', 'kho/so-sanh'],
  ['./a/b', 'engine/a/b'],
  ['../a/b/c', 'a/b/c'],
])('%s means %s inside the engine', (path, key) => expect(giaiDuong('engine', path)).toBe(key))

describe('modules', () => {
  const register = (key: string, factory: ModuleFactory) => (CFP_MODUN[key] = factory)

  it('run once, also in a circle', () => {
    let runs = 0
    register('test/a', (module, exports, require) => {
      runs++
      Object.assign(exports, { early: 1 })
      const b = require('./b')
      module.exports = { b }
    })
    // Asks for test/a while that one is still running, so it gets the exports object entered
    // beforehand, with early already set. The spread copies it at that moment; the later
    // replacement of module.exports does not reach it.
    register('test/b', (_module, exports, require) => Object.assign(exports, { seen: { ...require('./a') } }))
    const a = napModun('test/a')
    expect(a).toEqual({ b: { seen: { early: 1 } } })
    expect(napModun('test/a')).toBe(a)
    expect(runs).toBe(1)
  })

  it('of the engine come together under its entry', () => {
    const names = 'chayToanBo tinhCFP danhGiaBatDinh phanTichDoNhay danhGiaChatLuong chayKiemTra phanTichRaSoat'
    const entry = napModun<{ NGUONG: object }>('engine/index')
    expect(Object.keys(entry).slice(0, 8)).toEqual([...names.split(' '), 'PHIEN_BAN_ENGINE'])
    expect(entry.NGUONG).toBe(napModun<{ NGUONG: object }>('engine/hang-so').NGUONG)
  })

  it('that are missing may be registered later', () => {
    // The failed request leaves nothing behind, or the second one could not succeed.
    expect(() => napModun('test/late')).toThrow(
      'NortaneGreen: chưa nạp mô-đun "test/late". Kiểm tra thứ tự thẻ <script> trong app-nortanegreen.html.',
    )
    register('test/late', (_module, exports) => Object.assign(exports, { here: true }))
    expect(napModun('test/late')).toEqual({ here: true })
  })
})
