/** Text of the scripts that the back end puts into pages. */

import * as channels from './channels.ts'

/**
 * A script of some functions that ends with a call. Beside one another, the functions may use the
 * names of the channels and the constants that come with them, and nothing else of their modules.
 */
export function scriptOf(
  functions: readonly ((...args: never[]) => unknown)[],
  call: string,
  constants: Record<string, unknown> = {},
): string {
  const values = Object.entries({ ...channels, ...constants })
  const definitions = values.map(([name, value]) => `const ${name} = ${JSON.stringify(value)}`)
  return `(() => {\n'use strict'\n${[...definitions, ...functions, call].join('\n')}\n})()`
}
