import { contextBridge, ipcRenderer } from 'electron'
import { createMainWindowBridge } from './main-window-bridge'

contextBridge.exposeInMainWorld('vostrala', createMainWindowBridge(ipcRenderer))
