import { type Context, use } from 'react'

/** The value of a context that can't be used without its provider. */
export function useRequired<Value>(
  context: Context<Value | null>,
  hookName: string,
  providerName: string,
): Value {
  const value = use(context)
  if (value === null) throw new Error(`${hookName} must be used within ${providerName}`)
  return value
}
