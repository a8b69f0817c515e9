/** Describes the page's scripts, for reports of errors whose stack names no file. */
export function scriptInventory() {
  // The browser sets this only while a classic script is being executed, so it is null in modules
  // and in later callbacks.
  const current = document.currentScript
  return {
    error_origin: 'unknown',
    ...(current && { current_script: describeScript(current) }),
    loaded_script_count: document.scripts.length,
    loaded_scripts: Array.from(document.scripts, describeScript),
  }
}

function describeScript(script: Element) {
  // Empty for an inline script. An address that can't be parsed is reported as it is written.
  const src = script.getAttribute('src') ?? ''
  // Null means that the attribute is absent; an empty value counts as `anonymous`.
  const crossorigin = script.getAttribute('crossorigin')
  return {
    src: src && URL.canParse(src, document.baseURI) ? new URL(src, document.baseURI).href : src,
    type: script.getAttribute('type') === 'module' ? 'module' : 'classic',
    crossorigin:
      crossorigin === null ? 'unset' : crossorigin === 'use-credentials' ? crossorigin : 'anonymous',
    text: script.textContent,
    attributes: Object.fromEntries(Array.from(script.attributes, ({ name, value }) => [name, value])),
  }
}
