// The browser hands every plain string that would become HTML or a script's address to
// this policy, also from libraries that know nothing of it. The page's entry imports this
// module before all others, so that none of them runs without it.

import DOMPurify from 'dompurify'
import { config } from 'zod/v4/core'

interface TrustedTypesWindow {
  trustedTypes?: {
    createPolicy(
      name: string,
      rules: { createHTML(html: string): string; createScriptURL(address: string): string },
    ): void
  }
}

// The window runs no code that is made up on the way; a mere try would be reported as an error.
config({ jitless: true })

// An instance of its own: hooks that a screen adds to the shared one don't apply here.
const purifier = DOMPurify(window)

const { trustedTypes } = window as TrustedTypesWindow
trustedTypes?.createPolicy('default', {
  createHTML: (html) => purifier.sanitize(html),
  createScriptURL(address) {
    if (new URL(address, document.baseURI).origin === location.origin) return address
    throw new TypeError(`Scripts may not come from ${address}`)
  },
})
