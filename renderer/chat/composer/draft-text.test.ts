/*
 * Tests the pure text functions behind the composer's mentions, without a text box. `split` and
 * `mark` turn the "|" in a case into a caret position and back, so each row shows text and caret
 * together. `viewOf` builds the shown text and its spans from the stored form.
 */
import { expect, test } from 'vitest'
import { decodeMentions } from '../model'
import { applyComposerEdit, findMentionQuery, insertMention, snapCaretOutOfMention } from './draft-text'

/**
 * Users 1 and 3 share a name, so the namesake cases prove that the position decides which mention
 * goes, not the label.
 */
const nameOf = (id: number) => ({ 1: 'Ann', 2: 'Bo Li', 3: 'Ann' })[id] ?? '玩家'
const viewOf = (wire: string) => decodeMentions(wire, nameOf)
/** In the cases, "|" is the caret. */
const split = (marked: string) => [marked.replace('|', ''), marked.indexOf('|')] as const
const mark = ({ text, caret }: { text: string; caret: number }) =>
  `${text.slice(0, caret)}|${text.slice(caret)}`

// Each row has the stored draft before the edit, the text box after it, whether the edit deletes,
// and then the expected stored and shown drafts.
test.each([
  ['typing before a label', 'a<@1> ', 'a你好|@Ann ', false, 'a你好<@1> ', 'a你好|@Ann '],
  ['typing at its end', '<@1>', '@Annn|', false, '<@1>n', '@Annn|'],
  ['an "@" typed before it', '<@1>', '@|@Ann', false, '@<@1>', '@|@Ann'],
  ['typing between two', '<@1><@2>', '@Ann和|@Bo Li', false, '<@1>和<@2>', '@Ann和|@Bo Li'],
  ['typing into it', '<@1> <@2>', '@Ax|nn @Bo Li', false, '@Axnn <@2>', '@Ax|nn @Bo Li'],
  ['an "@" typed over it', '<@1> hi', '@| hi', false, '@ hi', '@| hi'],
  [
    'syllables becoming a word',
    '<@1> ni hao<@2>',
    '@Ann 你好|@Bo Li',
    false,
    '<@1> 你好<@2>',
    '@Ann 你好|@Bo Li',
  ],
  ['Backspace after the blank', '<@1> ', '@Ann|', true, '<@1>', '@Ann|'],
  ['Backspace at its end', 'a <@1> <@2>', 'a @An| @Bo Li', true, 'a  <@2>', 'a | @Bo Li'],
  ['Delete at its start', '<@1>b', '|Annb', true, 'b', '|b'],
  ['cutting through two', 'a<@1> <@2>b', 'a@A|Lib', true, 'ab', 'a|b'],
  ['cutting the first of two namesakes', '<@1> <@3> ', '|@Ann ', true, '<@3> ', '|@Ann '],
  ['cutting the second of them', '<@1> <@3> ', '@Ann |', true, '<@1> ', '@Ann |'],
  ['pasting a token', 'ab', 'a<@2>|b', false, 'a<@2>b', 'a@Bo Li|b'],
  ['replacing one emoji by another', '😀<@1>', '😁|@Ann', false, '😁<@1>', '😁|@Ann'],
])('%s', (_case, wire, typed, deleting, stored, shown) => {
  const edit = applyComposerEdit(viewOf(wire), ...split(typed), { nameOf, deleting })
  expect([edit.wire, mark(edit)]).toEqual([stored, shown])
})

test.each([
  ['hi @', { at: 3, query: '' }],
  ['叫上@阿橘', { at: 2, query: '阿橘' }],
  ['@a b', null],
  ['@a\u3000', null],
  ['plain', null],
  ['<@1>', null],
  ['<@1>x', null],
  ['<@1>@ab', { at: 4, query: 'ab' }],
])('the query at the end of %j', (wire, query) => {
  const view = viewOf(wire)
  expect(findMentionQuery(view, view.text.length)).toEqual(query)
})

test.each([
  ['<@0>', 1, 0],
  ['<@0>', 2, 3],
  ['<@1>', 2, 4],
  ['<@1> a', 4, 4],
  ['<@1> a', 5, 5],
])('in %s a caret at %i lands at %i', (wire, caret, landed) => {
  expect(snapCaretOutOfMention(viewOf(wire).spans, caret)).toBe(landed)
})

test('a picked member replaces the query, and the labels around it stay mentions', () => {
  const edit = insertMention(viewOf('<@0> @x there <@2>'), 4, 6, 1, nameOf)
  expect([edit.wire, mark(edit)]).toEqual(['<@0> <@1>  there <@2>', '@全体 @Ann | there @Bo Li'])
})
