/*
 * Runs `parseDocsHref` over a table of addresses, each with the place it should give, or null.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { GUIDE_SITE } from '../../../shared/addresses.ts'
import { parseDocsHref } from './parseDocsHref.ts'

test('only addresses of the online guides lead into the application’s own', () => {
  const site = GUIDE_SITE
  // `%20` is decoded to a space, while a lone `%` makes the decoding throw, which gives null.
  // `slice(5)` takes off `https`, so the site's address has to begin with that.
  for (const [href, place] of [
    [`${site}/docs/blocks`, { slug: 'blocks' }],
    [`${site}/docs/blocks/?from=chat#a%20b`, { slug: 'blocks', anchor: 'a b' }],
    [`${site.replace('://', '://www.')}/docs`, { slug: null }],
    [`${site}/docs#top`, { slug: null, anchor: 'top' }],
    [`${site}/docs/Blocks`, null],
    [`${site}/docs/blocks#%`, null],
    [`${site}/docs/a/b`, null],
    [`${site}/whats-new`, null],
    ['/docs/blocks', null],
    ['https://elsewhere.example/docs/blocks', null],
    [`ftp${site.slice(5)}/docs/blocks`, null],
  ] as const) {
    assert.deepEqual(parseDocsHref(href), place, href)
  }
})
