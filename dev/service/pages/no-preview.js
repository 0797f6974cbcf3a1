/** The service sends this file in place of `preview.js` while nobody looks at the preview, as in most tests. */
export function showPreview() {}
