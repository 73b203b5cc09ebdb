import assert from 'node:assert/strict'
import { test } from 'node:test'
import { changedPlace } from './changedPlace.ts'

const long = 'Every word of this stays as it is. '.repeat(20)
for (const [what, before, after, expected] of [
  ['a word', 'Write calm text.', 'Write bold text.', 'Write [bold] text.'],
  ['a part of a word', 'Write it now.', 'Write it nowhere.', 'Write it [nowhere.]'],
  ['something more', 'One two', 'One new two', 'One [new ]two'],
  ['more at the end', 'One two', 'One two three', 'One two[ three]'],
  ['something less', 'One old two', 'One two', 'One (old )two'],
  ['all of it', 'Old', 'New', '[New]'],
  ['everything taken away', 'Old', '', '(Old)'],
  ['the end of a long text', `${long}Old end.`, `${long}New end.`, /^….{40,90} \[New\] end\.$/],
  ['half of a sign', `${'a'.repeat(40)}😀`, `${'a'.repeat(40)}😁`, /\[😁\]$/],
  ['nothing', 'Same', 'Same', null],
] as const) {
  test(`the place where a version differs: ${what}`, () => {
    const place = changedPlace(before, after)
    const marked = (text: string, marks: string) => text && marks[0] + text + marks[1]
    const shown =
      place && place.lead + marked(place.removed, '()') + marked(place.added, '[]') + place.rest
    if (expected instanceof RegExp) assert.match(shown!, expected)
    else assert.equal(shown, expected)
  })
}
