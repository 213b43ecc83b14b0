/*
 * Pins what is read from typed lists of standards and from running text.
 */
import { expect, test } from 'vitest'
import { STANDARDS } from '#iso/constants'
import { citedIn, parseStandardsCSV } from './standards'

test('typed lists of standards', () => {
  expect(parseStandardsCSV(' iso9001 ; 14001 ')).toEqual(['9001', '14001'])
  expect(parseStandardsCSV('ISO 9001:2015')).toEqual([])
  expect(parseStandardsCSV('ims')).toEqual(STANDARDS)
  expect(parseStandardsCSV(undefined)).toEqual([])
})

test('what a document cites', () => {
  const docs = ['TT-QL-01', 'TT-QL-010', 'TT-QL-02', 'HD-KT-1'].map((docCode) => ({ id: docCode, docCode }))
  // The first code stands in small letters across a line break. TT-QL-01 must not be found inside
  // TT-QL-010, 3.1 lies below chapter 4, and 5.4 follows no word for a clause.
  const text = `Xem tt-ql-
    010 và HD-KT-1/BM2.
    Theo điều khoản 7.5.1, 9.2 và 3.1 của TCVN ISO 9001:2015; mục 5.4 của tài liệu này; ISO/IEC 17025:2017.`
  expect(citedIn(text, docs)).toEqual({
    documents: ['TT-QL-010', 'HD-KT-1'],
    clauses: ['7.5.1', '9.2'],
    standards: ['ISO 9001:2015', 'ISO/IEC 17025:2017'],
  })
})
