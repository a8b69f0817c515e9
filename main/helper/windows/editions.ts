/** The names that differ between the two editions on a Windows machine. */
export interface Edition {
  /** Names the installation's key under HKLM\SOFTWARE. */
  productKey: string
  systemFolder: string
  service: string
  /** How the platform's servers name the edition. */
  variant: string
  installer: string
}

export const mainEdition: Edition = {
  productKey: 'com.vostrala.client',
  systemFolder: 'Vostrala System',
  service: 'VostralaHelper',
  variant: 'offline',
  installer: 'vostrala',
}

export const secondEdition: Edition = {
  productKey: 'com.vostrala.client.wandertuft',
  systemFolder: 'Vostrala Wandertuft System',
  service: 'VostralaWandertuftHelper',
  variant: 'wandertuft',
  installer: 'vostrala-wandertuft',
}
