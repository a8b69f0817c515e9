/** Like `Promise.all`, but takes an object of promises and returns an object with their results. */
export async function allNamed<Work extends object>(
  work: Work,
): Promise<{ [Name in keyof Work]: Awaited<Work[Name]> }> {
  const results = Object.entries(work).map(async ([name, part]) => [name, await part])
  return Object.fromEntries(await Promise.all(results))
}
