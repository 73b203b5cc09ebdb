import { isPackaged } from '../platform/packaged.ts'

/** A setting for tests, which an installed build never heeds. */
export function testSetting(name: string): string | undefined {
  return isPackaged() ? undefined : process.env[name]
}
