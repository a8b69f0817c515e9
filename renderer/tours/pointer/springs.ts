interface Spring {
  value: number
  velocity: number
  target: number
  /** Seconds that one swing takes without damping. */
  response: number
  damping: number
}

export const createSpring = (value: number, response: number, damping: number): Spring => ({
  value,
  velocity: 0,
  target: value,
  response,
  damping,
})

export function restSpring(spring: Spring, value: number) {
  spring.value = spring.target = value
  spring.velocity = 0
}

export function stepSpring(spring: Spring, seconds: number) {
  const distance = spring.target - spring.value
  if (Math.abs(distance) < 0.00001 && Math.abs(spring.velocity) < 0.0001) {
    restSpring(spring, spring.target)
    return
  }
  const pace = (2 * Math.PI) / spring.response
  spring.velocity += (pace ** 2 * distance - 2 * spring.damping * pace * spring.velocity) * seconds
  spring.value += spring.velocity * seconds
}

export const springSettled = ({ value, velocity, target }: Spring) =>
  Math.abs(target - value) < 0.001 && Math.abs(velocity) < 0.01
