import path from 'node:path'
import { app, BrowserWindow } from 'electron'

// The least that an application in this shell can be: what the client adds is measured against it.
if (!app.requestSingleInstanceLock()) app.quit()
app.whenReady().then(() => new BrowserWindow().loadFile(path.join(import.meta.dirname, 'page.html')))
