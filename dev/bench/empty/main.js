import path from 'node:path'
import { app, BrowserWindow } from 'electron'

// The smallest application that this shell can run. The benches compare the client with it.
if (!app.requestSingleInstanceLock()) app.quit()
app.whenReady().then(() => new BrowserWindow().loadFile(path.join(import.meta.dirname, 'page.html')))
