// Where the computer has a browser that can draw our window.
// Plain JavaScript for Node 20, since setting up asks it before anything is installed.

import { accessSync, constants, readFileSync, statSync } from 'node:fs'
import { delimiter, join } from 'node:path'

export const BROWSER_SETTING = 'BRINDLEWICK_BROWSER'

/**
 * The program of a browser that can draw our window; null when the computer has none.
 *
 * @param {NodeJS.ProcessEnv} env
 * @returns {string | null}
 */
export function findBrowser(env = process.env) {
  const chosen = env[BROWSER_SETTING]
  if (chosen) return isProgram(chosen) ? chosen : null
  return browserPlaces(env).find((place) => isProgram(place) && !isSnap(place)) ?? null
}

/**
 * Every place where such a browser usually lies, the likeliest first. Only Linux has been tried.
 *
 * @param {NodeJS.ProcessEnv} env
 */
function browserPlaces(env) {
  if (process.platform === 'darwin') {
    const names = ['Google Chrome', 'Chromium', 'Microsoft Edge', 'Brave Browser']
    const folders = ['/Applications', join(env.HOME ?? '/', 'Applications')]
    return folders.flatMap((folder) =>
      names.map((name) => join(folder, `${name}.app`, 'Contents', 'MacOS', name)),
    )
  }
  if (process.platform === 'win32') {
    const programs = [
      ['Google', 'Chrome', 'Application', 'chrome.exe'],
      ['Chromium', 'Application', 'chrome.exe'],
      ['Microsoft', 'Edge', 'Application', 'msedge.exe'],
      ['BraveSoftware', 'Brave-Browser', 'Application', 'brave.exe'],
    ]
    const folders = [env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA]
    return folders.flatMap((folder) =>
      folder ? programs.map((program) => join(folder, ...program)) : [],
    )
  }
  const names = [
    'chromium',
    'chromium-browser',
    'google-chrome',
    'google-chrome-stable',
    'microsoft-edge',
    'brave-browser',
  ]
  const folders = [...(env.PATH ?? '').split(delimiter).filter(Boolean), '/usr/bin']
  return names.flatMap((name) => folders.map((folder) => join(folder, name)))
}

/** @param {string} path */
function isProgram(path) {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}

/**
 * A browser from a snap package may not use hidden folders, and our data lies in one. Ubuntu's
 * `chromium-browser` is a few lines that start such a package.
 *
 * @param {string} path
 */
function isSnap(path) {
  if (path.startsWith('/snap/')) return true
  return statSync(path).size < 10_000 && readFileSync(path, 'utf8').includes('/snap/bin/')
}
