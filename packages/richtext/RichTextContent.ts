import { defineComponent, h } from 'vue'
import { isRecord } from './content'
import { drawNode } from './draw'

/** A document of the platform's editor, or the fallback where there is none. */
export const RichTextContent = defineComponent({
  name: 'RichTextContent',
  props: {
    /** As the server sent it; everything in it is checked as it is drawn. */
    document: { type: null, default: undefined },
    fallback: { type: String, default: '' },
    /** Where the document's pictures and attachments lie. */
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
