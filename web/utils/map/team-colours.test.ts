import { expect, test } from 'vitest'
import { MauDoi } from './team-colours'

test('a team has one colour under all its names, and a new one always the same', () => {
  const names = ['Đội sản xuất Veloa', 'NT Veloa', 'Đội SX  Veloa', 'ĐỘI VELOA', 'VA']
  expect(new Set(names.map(MauDoi.of)).size).toBe(1)
  const others = ['Sarvel', 'Ubrel', 'Tirnu', 'Jalvo', 'Quenby', 'Đội 1', 'Đội 2', 'Đội 3', 'Đội Suối Ngọc']
  const colours = others.map(MauDoi.of)
  expect(new Set([...colours, MauDoi.of('VA')]).size).toBe(10)
  for (const colour of colours) expect(colour).toMatch(/^#[0-9a-f]{6}$/)
  expect(MauDoi.of('Nông trường Suối Ngọc')).toBe(MauDoi.of('Đội Suối Ngọc'))
})
