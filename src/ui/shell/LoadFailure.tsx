import { CircleAlert } from 'lucide-react'
import { Button } from '../foundation/controls/Button.tsx'
import { Card } from '../foundation/controls/Card.tsx'
import { useAppData } from '../foundation/useAppData.tsx'
import { SupportDiagnostics } from './support/SupportDiagnostics.tsx'

export function LoadFailure({ message }: { message: string }) {
  const { retryBootstrap } = useAppData()
  return (
    <main className="flex h-full overflow-y-auto bg-chrome p-5">
      <Card className="m-auto w-full max-w-131.5 rounded-dialog">
        <section role="alert" className="p-6">
          <h1 className="flex items-center gap-2.5 text-heading font-semibold">
            <CircleAlert aria-hidden className="size-5 text-danger" />
            Could not load workspace data
          </h1>
          <p className="mt-3 whitespace-pre-line wrap-anywhere">{message}</p>
          <p className="mt-1.5 text-text-3">
            If this keeps happening, close and reopen the app. If that doesn’t help, save a
            diagnostics file and email it to support.
          </p>
          <Button variant="outline" className="mt-4" onClick={retryBootstrap}>
            Retry
          </Button>
        </section>
        {window.brindleWick?.diagnostics && (
          <section className="border-t p-6 pt-5">
            <h2 className="mb-1 font-semibold">Get help from support</h2>
            <SupportDiagnostics />
          </section>
        )}
      </Card>
    </main>
  )
}
