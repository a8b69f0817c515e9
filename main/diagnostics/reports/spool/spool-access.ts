import type { AccountStoreDeps } from '../../context'
import { createOperationQueue } from '../../operation-queue'
import { openAccountFolder } from '../../records/account-folder'
import type { AccountScope } from '../../shapes'
import { readSpoolFile, writeSpoolFile, type FeedbackSpoolFile } from './spool-file'

interface OpenSpool {
  file: FeedbackSpoolFile
  hasExpired: boolean
  save: () => Promise<void>
}

export type SpoolAccess = ReturnType<typeof createSpoolAccess>

/** Opens the accounts' spool files, in one operation after another. */
export function createSpoolAccess({ scopeExists }: Pick<AccountStoreDeps, 'scopeExists'>) {
  const queue = createOperationQueue()

  /** Lets `use` read and change a file. `use` must not collect a report: this needs the file too, and would hang. */
  const open = <Result>(
    { directory, key }: AccountScope,
    use: (spool: OpenSpool) => Promise<Result> | Result,
  ) =>
    queue.run(async () => {
      // The account may have been removed meanwhile. Writing would create its folder again.
      const checkAccount = () => {
        if (!scopeExists(key)) throw new Error('scope_removed')
      }
      checkAccount()
      const folder = await openAccountFolder(directory, 'unsafe_scope')
      const { file, hasExpired } = await readSpoolFile(folder, key, Date.now())
      const save = () => {
        checkAccount()
        return writeSpoolFile(folder, file)
      }
      return use({ file, hasExpired, save })
    })

  return { queue, open, read: (account: AccountScope) => open(account, ({ file }) => file) }
}
