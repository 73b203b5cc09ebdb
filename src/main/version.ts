/*
 * Reads the application's version from package.json once, when the module is loaded.
 */
import { readFileSync } from 'node:fs'

const packageFile = new URL('../../package.json', import.meta.url)

export const APP_VERSION: string = JSON.parse(readFileSync(packageFile, 'utf8')).version
