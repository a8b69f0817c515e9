export interface AvatarEntry {
  slug: string
  name: string
  category: 'animals' | 'nature' | 'other'
}

/** The pictures that everybody may choose, in the platform's order. Plain data, so that Node.js can load it too. */
export const avatarCatalogue: readonly AvatarEntry[] = [
  { slug: 'turkish-van-cat', name: 'Turkish Van Cat', category: 'animals' },
  { slug: 'samoyed-dog', name: 'Samoyed Dog', category: 'animals' },
  { slug: 'pulley-block', name: 'Pulley Block', category: 'other' },
  { slug: 'ginkgo-leaf-spirit', name: 'Ginkgo Leaf Spirit', category: 'nature' },
  { slug: 'octopus', name: 'Octopus', category: 'animals' },
  { slug: 'lavender-sprig', name: 'Lavender Sprig', category: 'other' },
  { slug: 'axolotl', name: 'Axolotl', category: 'animals' },
  { slug: 'desmid', name: 'Desmid', category: 'other' },
  { slug: 'cow-shy-peek', name: 'Cow Shy Peek', category: 'animals' },
  { slug: 'miniature-poodle-dog', name: 'Miniature Poodle Dog', category: 'animals' },
  { slug: 'euglena', name: 'Euglena', category: 'other' },
  { slug: 'pelican-glaucous', name: 'Pelican Glaucous', category: 'animals' },
  { slug: 'knight', name: 'Knight', category: 'other' },
  { slug: 'axolotl-pink', name: 'Axolotl', category: 'animals' },
  { slug: 'soft-coral-fox', name: 'Soft Coral Fox', category: 'animals' },
  { slug: 'elephant', name: 'Elephant', category: 'animals' },
  { slug: 'air-plant', name: 'Air Plant', category: 'other' },
  { slug: 'vetulicola', name: 'Vetulicola', category: 'other' },
  { slug: 'lotus', name: 'Lotus', category: 'other' },
  { slug: 'indigo-milk-cap', name: 'Indigo Milk Cap', category: 'other' },
  { slug: 'egg-timer', name: 'Egg Timer', category: 'other' },
  { slug: 'hamster', name: 'Hamster', category: 'animals' },
  { slug: 'watermelon', name: 'Watermelon', category: 'nature' },
  { slug: 'phoenix-glaucous', name: 'Phoenix Glaucous', category: 'other' },
  { slug: 'gecko', name: 'Gecko', category: 'other' },
  { slug: 'cassette-tape', name: 'Cassette Tape', category: 'other' },
  { slug: 'firefly', name: 'Firefly', category: 'animals' },
  { slug: 'abyssinian-cat', name: 'Abyssinian Cat', category: 'animals' },
  { slug: 'hippopotamus', name: 'Hippopotamus', category: 'animals' },
  { slug: 'violin', name: 'Violin', category: 'other' },
  { slug: 'sea-turtle', name: 'Sea Turtle', category: 'animals' },
  { slug: 'onigiri-rice-ball', name: 'Onigiri Rice Ball', category: 'other' },
  { slug: 'espresso-machine', name: 'Espresso Machine', category: 'other' },
  { slug: 'mana-lantern', name: 'Mana Lantern', category: 'other' },
  { slug: 'mushroom', name: 'Mushroom', category: 'nature' },
  { slug: 'australian-shepherd', name: 'Australian Shepherd', category: 'other' },
  { slug: 'puffball-mushroom', name: 'Puffball Mushroom', category: 'nature' },
  { slug: 'hamster-shy-smile', name: 'Hamster Shy Soft Smile Right', category: 'animals' },
  { slug: 'french-bulldog-puppy', name: 'French Bulldog Puppy', category: 'other' },
  { slug: 'penguin', name: 'Penguin', category: 'animals' },
]
