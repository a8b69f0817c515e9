export * from './later'
