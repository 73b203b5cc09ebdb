import assert from 'node:assert/strict'
import { test } from 'node:test'
import { joinedMatcher, matchesSearch } from './search.ts'

test('neighbouring fields are searched as one text', () => {
  assert.ok(matchesSearch(' FOO bar ', 'a foo', '', undefined, 'Bar b'))
  assert.ok(matchesSearch('  '))
  assert.ok(!matchesSearch('foo bar', 'bar', 'foo'))
})

test('a text is found as it was typed', () => {
  for (const typed of ['src/*.ts', '__init__', 'C:\\temp\\_new', 'C:\\temp\\\\\\_new']) {
    assert.ok(matchesSearch(typed, 'In src/\\*.ts, \\_\\_init\\_\\_ and C:\\temp\\\\\\_new'), typed)
  }
})

for (const [query, text] of [
  ['TIẾNG việt'.normalize('NFD'), 'Trả lời tiếng Việt'],
  ['strasse', 'Die Straße'],
  ['ışık', 'IŞIK'],
  ['اهلا', 'أهلاً وسهلاً'],
  ['ＡＩ', 'AI助手'],
  ['山田太郎', '購買部　山田　太郎　様'],
  ['お見積りを', '下記のとおりお見積\nりを申し上げます'],
  ['علي', 'على الطاولة'],
  ['القاهره', 'مدينة القاهرة'],
  ['οδηγός προϊόντος', 'ΟΔΗΓΟΣ ΠΡΟΪΟΝΤΟΣ'],
  ['οδηγος', 'Οδηγός'],
  ['отчет', 'Отчёт за месяц'],
  ['ещё', 'Еще раз'],
  ['читает', 'Она́ чита́ет'],
  ['hanyu', 'Hànyǔ'],
  ['coeur eleve', 'Cœur élevé'],
  ['Zolty', 'żółty'],
  ['smorrebrod', 'Smørrebrød'],
  ['schön', 'schon'],
  ['a full refund to', 'Never promise a **full refund** to anybody'],
  ['a **full** refund', 'a full refund'],
  ['run npm test now', 'Run `npm test` _now_'],
  ['* One', '* One'],
  ['see our site first', 'Please see [our **site**](https://example.com/a_b) first'],
  ['[our site](https://example.com) first', 'See [our site](https://example.com) first'],
  ['example.com/a_b', 'See [our site](https://example.com/a_b) first'],
  ['run[name]', 'run[name](event)'],
  ['my_var', 'Use __my_var__'],
  ['180-200', 'Bake at 180–200 °C'],
  ['10−14 dagen', 'Over 10‑14 dagen'],
  ['"Der Herr" sagt', '„Der Herr“ sagt'],
  ['30x40', '30×40 cm'],
  ['1/2 l, co2, final...', '½ l, CO₂, ﬁnal…'],
  ['HCO3- 10-3', 'HCO₃⁻ 10⁻³'],
  ['Abschrift', 'Abſchrift'],
  ['that hook formula', 'Use that hook  \nformula'],
  ['{{ city }}', 'In {{city}}'],
  ['{{city}}', 'In {{ city }}'],
] as const) {
  test(`"${query}" finds "${text}"`, () => assert.ok(matchesSearch(query, text)))
}

test('a mark that makes another syllable is no accent', () => {
  for (const [query, text] of [
    ['カイト', 'ガイド'],
    ['カ', 'ガ'],
    ['हद', 'हिंदी'],
  ] as const) {
    assert.ok(!matchesSearch(query, `${text} é`), text)
  }
})

test('a text with an endless row of signs is searched at once', () => {
  for (const sign of '_ *[\n') assert.ok(matchesSearch('b', `a${sign.repeat(1_000_000)}b](`))
})

test('words are found in texts that stand one after the other, also across several', () => {
  const texts = new Map([
    ['long', 'say hello and then, after a good while, wait'],
    ['short', 'a'],
    ['next', 'moment, please, and go on with what you were doing'],
    ['gone', ''],
    ['name', '山田太郎様'],
    ['thanks', 'お世話になっております。'],
  ])
  for (const [wanted, ids, expected] of [
    ['good while', ['next', 'long'], true],
    ['wait a moment', ['long', 'short', 'next'], true],
    ['wait a moment', ['long', 'next', 'short'], false],
    ['while, wait moment', ['long', 'next'], true],
    ['say hello and go', ['long', 'next'], false],
    ['wait  moment', ['long', 'gone', 'next'], true],
    ['様お世話', ['name', 'thanks'], true],
  ] as const) {
    const matches = joinedMatcher(wanted, (id) => texts.get(id) ?? '')
    assert.equal(matches(ids), expected, `${wanted} in ${ids}`)
  }
})
