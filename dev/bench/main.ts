// `npm run bench` runs all benches, `npm run bench -- launch` only those that are named. Every other file here is a
// bench. Its `bench` function measures everything that it compares in the same run, and returns the lines to print.
import { readdirSync } from 'node:fs'
import path from 'node:path'

interface Bench {
  bench(): Promise<string[]>
}

const wanted = process.argv.slice(2)
const names = readdirSync(import.meta.dirname)
  .filter((file) => file.endsWith('.ts') && file !== 'main.ts')
  .map((file) => path.basename(file, '.ts'))
  .filter((name) => wanted.length === 0 || wanted.includes(name))

for (const name of names) {
  const { bench } = (await import(`./${name}.ts`)) as Bench
  for (const line of await bench()) console.log(line)
}
