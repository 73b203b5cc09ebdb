import assert from 'node:assert/strict'
import { test } from 'node:test'
import { withClosedFence } from './withClosedFence.ts'

for (const [text, closed = text] of [
  ['a\n```js\nrun(', 'a\n```js\nrun(\n```'],
  ['~~~~md\n```\nx\n```\n', '~~~~md\n```\nx\n```\n~~~~'],
  ['```', '```\n```'],
  ['```\nx\n```'],
  ['```whole```'],
  // Such code ends with its list or quote: a line behind it would begin another one.
  ['1. a\n\n   ```js\n   run('],
  ['> ```\n> run('],
  ['- ```\n  run()\n  ```'],
]) {
  test(`code that isn’t closed: ${JSON.stringify(text)}`, () =>
    assert.equal(withClosedFence(text), closed))
}
