import { runGuideTool } from '../../help/runGuideTool.ts'
import { HttpError } from '../errors.ts'
import { route } from '../route.ts'

export const guideRoutes = [
  route('GET', '/guides/search', {}, async ({ query: { question } }) => {
    const asked = typeof question === 'string' ? question.trim() : ''
    if (asked === '') throw new HttpError(400, 'question: Required')
    return { text: await runGuideTool(asked, 'cloud') }
  }),
]
