import { defineComponent, h } from 'vue'
import { isRecord } from './content'
import { drawNode } from './draw'

/** Shows a document of the platform's editor, or the `fallback` text if there is no document. */
export const RichTextContent = defineComponent({
  name: 'RichTextContent',
  props: {
    /** The document as the server sent it. Each part is checked when it is drawn. */
    document: { type: null, default: undefined },
    fallback: { type: String, default: '' },
    /** The base address of the document's pictures and attachments. */
    assetBase: { type: String, default: '' },
  },
  setup(props) {
    const content = () =>
      isRecord(props.document) && props.document.type === 'doc'
        ? drawNode(props.document, props.assetBase)
        : h('p', props.fallback)
    return () => h('div', { class: 'rich-text' }, [content()])
  },
})
