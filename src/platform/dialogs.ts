/**
 * The system's own folder and save dialogs, shown by the programs that each system has for it.
 * Texts travel as arguments or in the environment, never inside a script. Only Linux with zenity
 * has been tried.
 */

import { execFile } from 'node:child_process'
import { homedir } from 'node:os'
import { basename, dirname, sep } from 'node:path'
import { AppError } from '../shared/errors.ts'
import { hasScreen } from './screen.ts'

export interface FileDialogs {
  /** Each answers the chosen path, or null when the person cancelled. */
  chooseFolder(request: { title: string; startFolder?: string }): Promise<string | null>
  chooseSavePath(request: SaveRequest): Promise<string | null>
}

interface SaveRequest {
  title: string
  /** The suggested name, alone or in the folder to start in. */
  startPath: string
  fileType?: { name: string; extension: string }
}

export function systemDialogs(env = process.env): FileDialogs {
  if (process.platform === 'darwin') return macDialogs
  if (process.platform === 'win32') return windowsDialogs
  return linuxDialogs(env)
}

function linuxDialogs(env: NodeJS.ProcessEnv): FileDialogs {
  const choose = async (zenity: string[], kdialog: string[]) => {
    if (!hasScreen(env)) throw new AppError(500, 'There is no screen to show a file dialog on.')
    let failed: Answer | null = null
    for (const [program, args, ownEnv] of [
      ['zenity', zenity, {}],
      // In a language that isn't installed, it takes no text beyond ASCII.
      ['zenity', zenity, { LC_ALL: 'C.UTF-8' }],
      ['kdialog', kdialog, {}],
    ] as const) {
      const answer = await run(program, args, { ...env, ...ownEnv })
      if (answer?.code === 0) return withoutLineEnd(answer.output)
      if (answer?.code === 1) return null // cancelled
      failed ??= answer
    }
    if (failed) throw notShown(failed)
    throw new AppError(
      500,
      'Brindlewick needs the program “zenity” to ask for files. Install it and try again.',
    )
  }
  return {
    // Without a folder to start in, zenity lists what was used last: often nothing.
    chooseFolder({ title, startFolder = homedir() }) {
      // It starts inside a folder only when its name ends with a slash.
      const start = [`--filename=${startFolder}${sep}`]
      return choose(
        ['--file-selection', '--directory', `--title=${title}`, ...start],
        ['--title', title, '--getexistingdirectory', startFolder],
      )
    },
    chooseSavePath({ title, startPath, fileType }) {
      const { name, extension } = fileType ?? { name: '', extension: '*' }
      const filter = fileType ? [`--file-filter=${name} | *.${extension}`] : []
      const options = [
        '--save',
        '--confirm-overwrite',
        `--title=${title}`,
        `--filename=${startPath}`,
      ]
      return choose(
        ['--file-selection', ...options, ...filter],
        ['--title', title, '--getsavefilename', startPath, `*.${extension}|${name}`],
      )
    },
  }
}

const macDialogs: FileDialogs = {
  chooseFolder({ title, startFolder }) {
    return runMacScript(
      startFolder
        ? 'choose folder with prompt (item 1 of argv) default location (POSIX file (item 2 of argv))'
        : 'choose folder with prompt (item 1 of argv)',
      [title, startFolder ?? ''],
    )
  },
  chooseSavePath({ title, startPath }) {
    const folder = dirname(startPath)
    const command = 'choose file name with prompt (item 1 of argv) default name (item 2 of argv)'
    return runMacScript(
      folder === '.' ? command : `${command} default location (POSIX file (item 3 of argv))`,
      [title, basename(startPath), folder],
    )
  },
}

async function runMacScript(choice: string, args: string[]): Promise<string | null> {
  const script = ['on run argv', `POSIX path of (${choice})`, 'end run']
  const lines = script.flatMap((line) => ['-e', line])
  const answer = await run('osascript', [...lines, ...args], process.env)
  if (answer?.code === 0) return withoutLineEnd(answer.output).replace(/(?<=.)\/$/, '')
  if (answer?.problem.includes('-128')) return null // cancelled
  throw notShown(answer)
}

const windowsDialogs: FileDialogs = {
  chooseFolder({ title, startFolder = '' }) {
    const script = `
      $dialog = New-Object System.Windows.Forms.FolderBrowserDialog
      $dialog.Description = $env:DIALOG_TITLE
      $dialog.SelectedPath = $env:DIALOG_FOLDER
      if ($dialog.ShowDialog() -eq 'OK') { [Console]::Write($dialog.SelectedPath) }`
    return runWindowsScript(script, { DIALOG_TITLE: title, DIALOG_FOLDER: startFolder })
  },
  chooseSavePath({ title, startPath, fileType }) {
    const folder = dirname(startPath)
    const script = `
      $dialog = New-Object System.Windows.Forms.SaveFileDialog
      $dialog.Title = $env:DIALOG_TITLE
      $dialog.InitialDirectory = $env:DIALOG_FOLDER
      $dialog.FileName = $env:DIALOG_NAME
      $dialog.Filter = $env:DIALOG_FILTER
      if ($dialog.ShowDialog() -eq 'OK') { [Console]::Write($dialog.FileName) }`
    return runWindowsScript(script, {
      DIALOG_TITLE: title,
      DIALOG_FOLDER: folder === '.' ? '' : folder,
      DIALOG_NAME: basename(startPath),
      DIALOG_FILTER: fileType ? `${fileType.name}|*.${fileType.extension}` : '',
    })
  },
}

async function runWindowsScript(script: string, texts: Record<string, string>) {
  const whole = `
    $ErrorActionPreference = 'Stop'
    [Console]::OutputEncoding = [Text.Encoding]::UTF8
    Add-Type -AssemblyName System.Windows.Forms
    ${script}`
  const args = ['-NoProfile', '-STA', '-Command', whole]
  const answer = await run('powershell.exe', args, { ...process.env, ...texts })
  if (answer?.code === 0) return answer.output || null
  throw notShown(answer)
}

interface Answer {
  code: number
  output: string
  problem: string
}

function notShown(answer: Answer | null): AppError {
  return new AppError(
    500,
    `The system’s dialog could not be shown. ${answer?.problem ?? ''}`.trim(),
  )
}

/** Null when the computer has no such program, or none that may run. */
function run(program: string, args: string[], env: NodeJS.ProcessEnv): Promise<Answer | null> {
  return new Promise((resolve) => {
    // Left open, the dialog would take an answer that nobody hears.
    const close = () => void dialog.kill()
    process.once('exit', close)
    const dialog = execFile(program, args, { env, cwd: homedir() }, (error, output, problem) => {
      process.off('exit', close)
      // A program that ran gives a number.
      if (typeof error?.code === 'string') resolve(null)
      else resolve({ code: error ? Number(error.code ?? 1) : 0, output, problem })
    })
  })
}

/** A path may itself end with a line break. */
function withoutLineEnd(output: string) {
  return output.replace(/\n$/, '')
}
