import { z } from 'zod'
import { isPlainObject } from '../isPlainObject.ts'

const PROTO = '__proto__'

/**
 * A map whose keys are names from outside, each a member like any other: `z.record`
 * alone drops one that is called "__proto__" without a word.
 */
export function recordOf<Value extends z.ZodType>(value: Value, name = z.string()) {
  const ordinary = z.record(name, value)

  return (
    z
      .unknown()
      // A schema made of this one would otherwise say nothing.
      .meta({ type: 'object' })
      .transform((input, context): Record<string, z.output<Value>> => {
        const members = ordinary.safeParse(input)
        for (const issue of members.error?.issues ?? []) context.addIssue({ ...issue })
        if (!isPlainObject(input) || !Object.hasOwn(input, PROTO)) return members.data ?? z.NEVER

        const proto = value.safeParse(input[PROTO])
        for (const issue of proto.error?.issues ?? []) {
          context.addIssue({ ...issue, path: [PROTO, ...issue.path] })
        }
        const memberOf = (key: string) => (key === PROTO ? proto.data : members.data?.[key])
        const names = Object.keys(input)
        return Object.fromEntries(names.map((key) => [key, memberOf(key) as z.output<Value>]))
      })
  )
}
